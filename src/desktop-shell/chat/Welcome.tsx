import { Button } from '@kivostrell/ui';
import { useKivoAgentBridge } from '../../store/bridge-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { Logo } from '../Logo.tsx';

const sections = ['ready', 'chat', 'build'] as const;

export function KivoAgentWelcomeBubble() {
  const t = useT();
  const isConfigured = useKivoAgentBridge((state) => state.configured);
  return (
    <div className="welcome">
      <div>
        <Logo className="mb-3 size-9" />
        <p className="mb-1 text-lg font-semibold">{t('welcome.title')}</p>
        <p className="text-muted">
          {t(isConfigured ? 'welcome.introductionConfigured' : 'welcome.introduction')}
        </p>
      </div>
      {sections.map((section) => (
        <div key={section}>
          <p className="font-medium">{t(`welcome.${section}Title`)}</p>
          <p className="text-muted">{t(`welcome.${section}Examples`)}</p>
        </div>
      ))}
      {!isConfigured && <KivoAgentKeyButton />}
    </div>
  );
}

export function KivoAgentKeyButton() {
  const t = useT();
  return (
    <Button tone="primary" onClick={() => useUIStore.getState().openKivoAgentSettings()}>
      {t('welcome.configure')}
    </Button>
  );
}
