// Where people give the agent its model: as a page of its own on the way into the program, and as
// the model settings inside of it.
import { Tabs } from '@base-ui/react/tabs';
import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import {
  handleDeleteLiveConfig,
  handleDeleteSavedConfig,
  handleSave,
  openSetup,
  previewSavedConfig,
  type SetupMode,
  selectConfigMode,
  useSetupForm,
  useSetupView,
} from '../../model-config/setup/index.ts';
import { useT, useUIStore } from '../../store/ui/ui-store.ts';
import { ConfirmDialog } from '../ConfirmDialog.tsx';
import { focusComposer } from '../chat/composer/focus.ts';
import { Icon } from '../Icon.tsx';
import { Logo } from '../Logo.tsx';
import { ConnectionForm } from './ConnectionForm.tsx';
import { OfficialKeyForm } from './OfficialKeyForm.tsx';
import { SavedConfigList } from './SavedConfigList.tsx';
import { SaveRow } from './SaveRow.tsx';

export function SetupScreen({ embedded = false }: { embedded?: boolean }) {
  useEffect(openSetup, []);
  const start = useRef<HTMLHeadingElement>(null);
  // The button that led here is gone, and so is this screen when it closes: the focus goes along.
  useEffect(() => {
    start.current?.focus();
    return () => {
      // The chat may be drawn only now.
      setTimeout(() => {
        if (isFocusLost()) focusComposer();
      });
    };
  }, []);
  return (
    <div className="h-full overflow-y-auto bg-panel [scrollbar-gutter:stable_both-edges]">
      <div className="mx-auto flex min-h-full w-full max-w-xl flex-col gap-6 px-8 py-10">
        {embedded ? <SettingsHeader start={start} /> : <Welcome start={start} />}
        <SetupCard embedded={embedded} />
        {embedded && <SavedConfigs start={start} />}
      </div>
    </div>
  );
}

const isFocusLost = () => !document.activeElement || document.activeElement === document.body;

type Start = { start: RefObject<HTMLHeadingElement | null> };

function Welcome({ start }: Start) {
  const t = useT();
  return (
    <header className="mt-auto flex flex-col items-center gap-2 text-center">
      <span className="mb-2 flex items-center gap-2.5 text-lg font-semibold">
        <Logo className="size-10" />
        Kivo
      </span>
      <h1 ref={start} tabIndex={-1} className="text-2xl font-semibold outline-none">
        {t.welcomeTitle}
      </h1>
      <p className="text-muted">{t.welcomeText}</p>
    </header>
  );
}

function SettingsHeader({ start }: Start) {
  const t = useT();
  return (
    <header className="flex items-start justify-between gap-4">
      <div>
        <h1 ref={start} tabIndex={-1} className="scroll-mt-10 text-xl font-semibold outline-none">
          {t.modelSettings}
        </h1>
        <p className="mt-1 text-muted">{t.modelSettingsText}</p>
      </div>
      <button
        type="button"
        title={t.close}
        aria-label={t.close}
        className="icon-button"
        onClick={useUIStore.getState().closeKivoAgentSettings}
      >
        <Icon name="close" className="size-5" />
      </button>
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
    // It begins with a control, so it needs no stop of its own.
    <Tabs.Panel value={value} tabIndex={-1} className="flex flex-col gap-5 outline-none">
      {form}
    </Tabs.Panel>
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
      <Tabs.Root
        value={mode}
        onValueChange={(value) => selectConfigMode(value as SetupMode)}
        className="flex flex-col gap-5"
      >
        <Tabs.List
          aria-label={t.setupModes}
          className="flex gap-1 rounded-xl bg-(--kivo-btn-ghost) p-1"
        >
          <ModeTab value="official">{t.officialKeyMode}</ModeTab>
          <ModeTab value="connection">{t.connectionMode}</ModeTab>
        </Tabs.List>
        {panel('official', <OfficialKeyForm />)}
        {panel('connection', <ConnectionForm onModelTyped={setModelTyped} />)}
      </Tabs.Root>
      <SaveRow embedded={embedded} canSave={isReady} />
    </form>
  );
}

const ModeTab = ({ value, children }: { value: SetupMode; children: string }) => (
  <Tabs.Tab
    value={value}
    className="flex-1 cursor-pointer rounded-lg px-3 py-1.5 text-muted data-active:bg-accent/16 data-active:font-semibold data-active:text-primary"
  >
    {children}
  </Tabs.Tab>
);

function SavedConfigs({ start }: Start) {
  const t = useT();
  const version = useSetupForm((form) => form.savedConfigsVersion);
  const [usedId, askAbout] = useState<string | null>(null);
  // The button that deleted an entry goes with it.
  const heading = useRef<HTMLHeadingElement>(null);
  return (
    <section className="flex flex-col gap-3">
      <h2 ref={heading} tabIndex={-1} className="font-semibold outline-none">
        {t.savedConfigs}
      </h2>
      <SavedConfigList
        reloadKey={version}
        onSelectConfig={async (entry) => {
          await previewSavedConfig(entry);
          // A long list hides the form that is filled by it.
          start.current?.scrollIntoView({ block: 'nearest' });
        }}
        onDeleteConfig={(id, isInUse) => {
          if (isInUse) return askAbout(id);
          void handleDeleteSavedConfig(id);
          heading.current?.focus();
        }}
      />
      <ConfirmDialog
        isOpen={usedId !== null}
        title={t.deleteUsedConfig}
        detail={t.deleteUsedConfigDetail}
        confirmLabel={t.deleteConfig}
        cancelLabel={t.cancel}
        onAnswer={(isConfirmed) => {
          askAbout(null);
          if (!isConfirmed || !usedId) return;
          void handleDeleteLiveConfig(usedId).then(() => heading.current?.focus());
        }}
      />
    </section>
  );
}
