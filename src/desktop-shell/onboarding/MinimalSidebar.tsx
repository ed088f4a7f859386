import { IconButton } from '@kivostrell/ui';
import { Settings } from 'lucide-react';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { Logo } from '../Logo.tsx';

/** Stands in for the sidebar during the first setup. */
export function MinimalSidebar() {
  const t = useT();
  const returnToSetup = () => {
    const { onboardingPhase, setOnboardingPhase } = useUIStore.getState();
    if (onboardingPhase === 'first-create') setOnboardingPhase('setup');
  };
  return (
    <aside className="flex w-14 shrink-0 flex-col items-center gap-3 border-r border-line bg-sidebar py-4">
      <Logo className="size-8" />
      <IconButton
        icon={Settings}
        label={t('modelSelector.sidebarSettings')}
        onClick={returnToSetup}
      />
      <p className="mt-auto flex flex-col items-center gap-1 text-[10px] text-muted">
        <span className="size-2 rounded-full bg-done" />
        {t('modelSelector.online')}
      </p>
    </aside>
  );
}
