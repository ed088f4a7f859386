import {
  AttachButton,
  Button,
  ComposerButton,
  Composer as ComposerFrame,
  cx,
  MessageField,
} from '@kivostrell/ui';
import { ArrowUp, FolderPlus, Square } from 'lucide-react';
import { requestRuntimeMode } from '../host/runtime-mode.ts';
import { stopRun } from '../run/driver.ts';
import { setState, usePageState } from '../state.ts';
import { t } from '../texts/catalog.ts';
import { SelectionBar, StagedBar } from './bars.tsx';
import {
  hasComposerInput,
  MESSAGE_FIELD_ID,
  pickFolder,
  stageChosenFiles,
  stagePastedFiles,
} from './input.ts';
import { submitComposer } from './submit.ts';

export function Composer() {
  const draft = usePageState((state) => state.draft);
  const isReadOnly = usePageState((state) => state.isReadOnly);
  const isEmbedded = usePageState((state) => state.isEmbedded);
  return (
    <form id="f" className="mx-auto w-full max-w-[47rem] px-4 pb-4">
      <ComposerFrame>
        <SelectionBar />
        <StagedBar />
        <MessageField
          id={MESSAGE_FIELD_ID}
          value={draft}
          disabled={isReadOnly}
          label={t('chat.message')}
          placeholder={t('chat.placeholder')}
          onChange={(text) => setState({ draft: text })}
          onSend={submitComposer}
          onPasteFiles={stagePastedFiles}
        />
        <div className="flex items-center gap-1 p-2">
          <AttachButton
            id="attachBtn"
            inputId="fileInput"
            label={t('chat.attach')}
            disabled={isReadOnly}
            onFiles={stageChosenFiles}
          />
          {/* Only the host can open a folder dialog. */}
          {isEmbedded && (
            <ComposerButton
              id="folderBtn"
              icon={FolderPlus}
              label={t('chat.addFolder')}
              disabled={isReadOnly}
              onClick={pickFolder}
            />
          )}
          <RuntimeModeToggle />
          <ActionButton />
        </div>
      </ComposerFrame>
    </form>
  );
}

/** Sends or queues the input; with none, it stops the run. */
function ActionButton() {
  const action = usePageState((state) => {
    if (state.isReadOnly) return undefined;
    if (!hasComposerInput(state)) return state.run ? 'stop' : undefined;
    return state.run && !state.askDecision ? 'queue' : 'send';
  });
  const isStop = action === 'stop';
  return (
    <ComposerButton
      id="send"
      icon={isStop ? Square : ArrowUp}
      label={t(`chat.${action ?? 'send'}`)}
      tone={isStop ? 'secondary' : 'primary'}
      disabled={!action}
      className={cx('ml-auto', isStop && '*:size-3 *:fill-current')}
      onClick={({ detail: clickCount }) => {
        // The second click of a double click on "send" would land on "stop".
        if (!isStop) submitComposer();
        else if (clickCount < 2) stopRun();
      }}
    />
  );
}

/** Hidden while the host grants only one mode. */
function RuntimeModeToggle() {
  const isLocked = usePageState(
    ({ isReadOnly, run, isRequestingMode }) => isReadOnly || run !== null || isRequestingMode,
  );
  return (
    <fieldset hidden aria-label={t('chat.runtimeMode')} disabled={isLocked}>
      <Button id="modeSdk" aria-pressed onClick={() => requestRuntimeMode('sdk')}>
        SDK
      </Button>
      <Button id="modeCli" aria-pressed={false} onClick={() => requestRuntimeMode('cli')}>
        CLI
      </Button>
    </fieldset>
  );
}
