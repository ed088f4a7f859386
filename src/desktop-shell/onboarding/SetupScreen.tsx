// The model setup screen: a full page during onboarding, and the model settings afterwards.
import { Button, ConfirmDialog, IconButton, TabPanel, Tabs } from '@kivostrell/ui';
import { X } from 'lucide-react';
import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import {
  handleDeleteLiveConfig,
  handleDeleteSavedConfig,
  handleSave,
  handleSkip,
  openSetup,
  previewSavedConfig,
  type SetupMode,
  selectConfigMode,
  showMainChat,
  useSetupForm,
  useSetupView,
} from '../../model-config/setup/index.ts';
import { getOfficialOrigin } from '../../official-channel/official-route.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { focusComposer, isFocusLost } from '../chat/composer/focus.ts';
import { Logo } from '../Logo.tsx';
import { OfficialAccountSection } from '../official-account/OfficialAccountSection.tsx';
import { ConnectionForm, ConnectionProtocols } from './ConnectionForm.tsx';
import { ExternalAiToolsPanel } from './ExternalAiToolsPanel.tsx';
import { OfficialKeyForm } from './OfficialKeyForm.tsx';
import { SavedConfigList } from './SavedConfigList.tsx';
import { SaveRow } from './SaveRow.tsx';

export function SetupScreen({ embedded = false }: { embedded?: boolean }) {
  useEffect(openSetup, []);
  const heading = useRef<HTMLHeadingElement>(null);
  // Opening and closing this screen both unmount the focused element, so move the focus explicitly.
  useEffect(() => {
    heading.current?.focus();
    return () => {
      // Wait until the chat has rendered.
      setTimeout(() => {
        if (isFocusLost()) focusComposer();
      });
    };
  }, []);
  return (
    <div className="h-full overflow-y-auto bg-panel [scrollbar-gutter:stable_both-edges]">
      <div className="mx-auto flex min-h-full w-full max-w-xl flex-col gap-6 px-8 py-10">
        {embedded ? <SettingsHeader heading={heading} /> : <Welcome heading={heading} />}
        <SetupCard embedded={embedded} />
        {embedded && <SavedConfigs pageHeading={heading} />}
        {embedded && <ExternalAiToolsPanel />}
      </div>
    </div>
  );
}

type HeadingProps = { heading: RefObject<HTMLHeadingElement | null> };

function Welcome({ heading }: HeadingProps) {
  const t = useT();
  return (
    <header className="mt-auto flex flex-col items-center gap-2 text-center">
      <span className="mb-2 flex items-center gap-2.5 text-lg font-semibold">
        <Logo className="size-10" />
        Kivo
      </span>
      <h1 ref={heading} tabIndex={-1} className="text-2xl font-semibold outline-none">
        {t('setup.welcomeTitle')}
      </h1>
      <p className="text-muted">{t('setup.welcomeText')}</p>
    </header>
  );
}

function SettingsHeader({ heading }: HeadingProps) {
  const t = useT();
  return (
    <header className="flex items-start justify-between gap-4">
      <div>
        <h1 ref={heading} tabIndex={-1} className="scroll-mt-10 text-xl font-semibold outline-none">
          {t('setup.modelSettings')}
        </h1>
        <p className="mt-1 text-muted">{t('setup.modelSettingsText')}</p>
      </div>
      <IconButton
        icon={X}
        label={t('shell.close')}
        onClick={useUIStore.getState().closeKivoAgentSettings}
      />
    </header>
  );
}

function SetupCard({ embedded }: { embedded: boolean }) {
  const t = useT();
  const mode = useSetupForm((form) => form.configMode);
  const isSaving = useSetupForm((form) => form.saving);
  const { canSave } = useSetupView();
  const [isModelTyped, setModelTyped] = useState(false);
  const isReady = canSave || (mode === 'connection' && isModelTyped);
  const panel = (value: SetupMode, form: ReactNode) => (
    // The panel starts with a control, so it needs no tab stop of its own.
    <TabPanel value={value} tabIndex={-1} className="flex flex-col gap-5 outline-none">
      {form}
    </TabPanel>
  );
  return (
    <form
      noValidate
      className={`flex flex-col gap-5 rounded-2xl border border-line bg-card p-6 shadow-card ${embedded ? '' : 'mb-auto'}`}
      onSubmit={(event) => {
        event.preventDefault();
        if (isReady && !isSaving) void handleSave({ embedded });
      }}
    >
      <Tabs
        label={t('setup.setupModes')}
        tabs={[
          // A saved trial still needs its tab, which says that the service is missing.
          ...(getOfficialOrigin() || mode === 'trial'
            ? [{ value: 'trial' as const, label: t('official.trialChannel') }]
            : []),
          { value: 'official', label: t('setup.officialKeyMode') },
          { value: 'connection', label: t('setup.connectionMode') },
        ]}
        value={mode}
        onChange={selectConfigMode}
        className="flex flex-col gap-5"
      >
        {panel('trial', <OfficialAccountSection onSaved={() => showMainChat(embedded)} />)}
        {panel('official', <OfficialKeyForm />)}
        {panel('connection', <ConnectionForm onModelTyped={setModelTyped} />)}
      </Tabs>
      {mode !== 'trial' && <SaveRow embedded={embedded} canSave={isReady} />}
      {mode === 'connection' && <ConnectionProtocols />}
      {mode === 'trial' && !embedded && (
        <Button size="lg" onClick={handleSkip}>
          {t('setup.skipSetup')}
        </Button>
      )}
    </form>
  );
}

function SavedConfigs({ pageHeading }: { pageHeading: HeadingProps['heading'] }) {
  const t = useT();
  const version = useSetupForm((form) => form.savedConfigsVersion);
  const [idToConfirm, setIdToConfirm] = useState<string | null>(null);
  // Takes the focus after a deletion, which removes the focused button.
  const heading = useRef<HTMLHeadingElement>(null);
  return (
    <section className="flex flex-col gap-3">
      <h2 ref={heading} tabIndex={-1} className="font-semibold outline-none">
        {t('setup.savedConfigs')}
      </h2>
      <SavedConfigList
        reloadKey={version}
        onSelectConfig={async (entry) => {
          await previewSavedConfig(entry);
          // With a long list, the form that was just filled is scrolled out of view.
          pageHeading.current?.scrollIntoView({ block: 'nearest' });
        }}
        onDeleteConfig={(id, isInUse) => {
          if (isInUse) return setIdToConfirm(id);
          void handleDeleteSavedConfig(id);
          heading.current?.focus();
        }}
      />
      <ConfirmDialog
        open={idToConfirm !== null}
        title={t('setup.deleteUsedConfig')}
        description={t('setup.deleteUsedConfigDetail')}
        confirmLabel={t('setup.deleteConfig')}
        cancelLabel={t('sessions.cancel')}
        onAnswer={(isConfirmed) => {
          setIdToConfirm(null);
          if (!isConfirmed || !idToConfirm) return;
          void handleDeleteLiveConfig(idToConfirm).then(() => heading.current?.focus());
        }}
      />
    </section>
  );
}
