import { IconButton, Input, isModalOpen, Menu, MenuItem } from '@kivostrell/ui';
import { isComposing } from '@kivostrell/ui/input-method';
import { FileUp, Hash, Import, Plus } from 'lucide-react';
import {
  type ChangeEvent,
  type KeyboardEvent,
  lazy,
  Suspense,
  useEffect,
  useRef,
  useState,
} from 'react';
import { useT } from '../../store/translate.ts';
import { startNewApp } from './app-actions.ts';
import { useIsTaskLocked } from './create-lock.ts';
import { useSidebar } from './sidebar-store.ts';

const ReceiveCodeDialog = lazy(() => import('../share/ReceiveCodeDialog.tsx'));

/** Search, import and create. Ctrl+K (⌘K) focuses the search. */
export function AppListHeader() {
  const t = useT();
  const search = useSidebar((state) => state.search);
  const isLocked = useIsTaskLocked();
  const searchField = useRef<HTMLInputElement>(null);
  const filePicker = useRef<HTMLInputElement>(null);
  const [isReceiving, setReceiving] = useState(false);
  const pickFile = () => filePicker.current?.click();
  useEffect(() => {
    const focusSearch = (event: globalThis.KeyboardEvent) => {
      const { keyCode, ctrlKey, metaKey, altKey, shiftKey } = event;
      // 75 is K, also in layouts without Latin letters.
      if (keyCode !== 75 || !(ctrlKey || metaKey) || altKey || shiftKey) return;
      event.preventDefault();
      if (!isModalOpen()) searchField.current?.focus();
    };
    addEventListener('keydown', focusSearch);
    return () => removeEventListener('keydown', focusSearch);
  }, []);
  return (
    <div className="mb-1 flex items-center pr-0.5">
      <Input
        ref={searchField}
        size="sm"
        type="search"
        value={search}
        aria-label={t('sidebar.searchApps')}
        aria-keyshortcuts="Control+K Meta+K"
        placeholder={t('sidebar.searchApps')}
        className="mr-1 border-line"
        onChange={(event) => useSidebar.setState({ search: event.target.value })}
        onKeyDown={goToFirstApp}
      />
      <Menu trigger={<IconButton icon={Import} label={t('sidebar.importApp')} />}>
        <MenuItem icon={FileUp} onClick={pickFile}>
          {t('receiveCode.addKivoApp')}
        </MenuItem>
        <MenuItem
          icon={Hash}
          hint={t('receiveCode.notAvailable')}
          onClick={() => setReceiving(true)}
        >
          {t('receiveCode.open')}
        </MenuItem>
      </Menu>
      <IconButton
        icon={Plus}
        label={t(isLocked ? 'sidebar.createLocked' : 'sidebar.createApp')}
        disabled={isLocked}
        onClick={startNewApp}
      />
      {/* Other dialogs open the picker by clicking the document's first input for ".kivo". */}
      <input ref={filePicker} type="file" accept=".kivo" hidden onChange={importPickedFile} />
      <Suspense>
        {isReceiving && (
          <ReceiveCodeDialog onClose={() => setReceiving(false)} onPickFile={pickFile} />
        )}
      </Suspense>
    </div>
  );
}

/** Enter opens the first app of the list, and the down arrow focuses it. */
function goToFirstApp(event: KeyboardEvent): void {
  const first = document.querySelector<HTMLElement>('[data-app]');
  if (isComposing(event.nativeEvent)) return;
  if (event.key === 'Enter') first?.click();
  else if (event.key === 'ArrowDown') first?.focus();
  else return;
  event.preventDefault();
}

async function importPickedFile({ target }: ChangeEvent<HTMLInputElement>): Promise<void> {
  const [file] = target.files ?? [];
  // Picking the same file again must fire another change.
  target.value = '';
  if (file) await (await import('../install/import-package.ts')).importKivoFile(file);
}
