import { Button } from '@kivostrell/ui';
import { useT } from '../store/translate.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { EngineStatus } from './EngineStatus.tsx';
import { Logo } from './Logo.tsx';
import { SessionList } from './sessions/SessionList.tsx';

export function Sidebar() {
  const t = useT();
  const isSettingsOpen = useUIStore((state) => state.settingsOpen || state.kivoAgentSettingsOpen);
  const { openSettings } = useUIStore.getState();
  return (
    <nav className="flex w-56 shrink-0 flex-col gap-1 border-r border-line bg-sidebar p-3">
      <div className="mb-3 flex items-center gap-2.5 px-2 pt-1 font-semibold">
        <Logo className="size-6" />
        KivoStrell
      </div>
      <SessionList />
      <Button
        tone="row"
        className="mt-auto shrink-0"
        aria-current={isSettingsOpen ? 'page' : undefined}
        onClick={openSettings}
      >
        {t('shell.settings')}
      </Button>
      <EngineStatus />
    </nav>
  );
}
