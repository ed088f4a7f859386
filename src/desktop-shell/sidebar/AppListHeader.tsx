import { IconButton, Input } from '@kivostrell/ui';
import { isComposing } from '@kivostrell/ui/input-method';
import { Import, Plus } from 'lucide-react';
import { type ChangeEvent, type KeyboardEvent, useEffect, useRef } from 'react';
import { useT } from '../../store/translate.ts';
import { startNewApp } from './app-actions.ts';
import { useIsTaskLocked } from './create-lock.ts';
import { useSidebar } from './sidebar-store.ts';

/** Search, import and create. Ctrl+K (⌘K) focuses the search. */
export function AppListHeader() {
  const t = useT();
  const search = useSidebar((state) => state.search);
  const isLocked = useIsTaskLocked();
  const searchField = useRef<HTMLInputElement>(null);
  const filePicker = useRef<HTMLInputElement>(null);
  useEffect(() => {
    const focusSearch = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'k' || !(event.ctrlKey || event.metaKey)) return;
      event.preventDefault();
      searchField.current?.focus();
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
        className="mr-1 border-line bg-transparent"
        onChange={(event) => useSidebar.setState({ search: event.target.value })}
        onKeyDown={goToFirstApp}
      />
      <IconButton
        icon={Import}
        label={t('sidebar.importApp')}
        onClick={() => filePicker.current?.click()}
      />
      <IconButton
        icon={Plus}
        label={t(isLocked ? 'sidebar.createLocked' : 'sidebar.createApp')}
        disabled={isLocked}
        onClick={startNewApp}
      />
      {/* Other dialogs open the picker by clicking the document's first input for ".kivo". */}
      <input ref={filePicker} type="file" accept=".kivo" hidden onChange={importPickedFile} />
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
