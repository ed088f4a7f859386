import { Button, cx, IconButton, Textarea } from '@kivostrell/ui';
import { Composition, isComposing } from '@kivostrell/ui/input-method';
import { ArrowUp, FolderPlus, Paperclip, Square } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { requestRuntimeMode } from '../host/runtime-mode.ts';
import { stopRun } from '../run/driver.ts';
import { setState, usePageState } from '../state.ts';
import { t } from '../texts/catalog.ts';
import { SelectionBar, StagedBar } from './bars.tsx';
import {
  focusComposer,
  hasComposerInput,
  MESSAGE_FIELD_ID,
  pickFolder,
  stageChosenFiles,
  stagePastedFiles,
} from './input.ts';
import { submitComposer } from './submit.ts';

const roundButton = 'size-8 rounded-full';

export function Composer() {
  const isReadOnly = usePageState((state) => state.isReadOnly);
  const isEmbedded = usePageState((state) => state.isEmbedded);
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <form id="f" className="mx-auto w-full max-w-[47rem] px-4 pb-4">
      <div className="ui-composer">
        <SelectionBar />
        <StagedBar />
        <MessageField />
        <div className="flex items-center gap-1 p-2">
          <IconButton
            id="attachBtn"
            icon={Paperclip}
            label={t('chat.attach')}
            className={roundButton}
            disabled={isReadOnly}
            onClick={() => chooser.current?.click()}
          />
          <input
            id="fileInput"
            ref={chooser}
            type="file"
            multiple
            hidden
            disabled={isReadOnly}
            onChange={({ target }) => {
              stageChosenFiles([...(target.files ?? [])]);
              // Reset, so that choosing the same file again fires a change event.
              target.value = '';
              focusComposer();
            }}
          />
          {/* Only the host can open a folder dialog. */}
          {isEmbedded && (
            <IconButton
              id="folderBtn"
              icon={FolderPlus}
              label={t('chat.addFolder')}
              className={roundButton}
              disabled={isReadOnly}
              onClick={pickFolder}
            />
          )}
          <RuntimeModeToggle />
          <ActionButton />
        </div>
      </div>
    </form>
  );
}

function MessageField() {
  const draft = usePageState((state) => state.draft);
  const isReadOnly = usePageState((state) => state.isReadOnly);
  const [composition] = useState(() => new Composition());
  const sendOnEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event.nativeEvent)) return;
    // An Enter just after a composition confirmed it, and must not insert a line break either.
    event.preventDefault();
    if (!composition.ownsKey(event.nativeEvent)) submitComposer();
  };
  return (
    <Textarea
      id={MESSAGE_FIELD_ID}
      tone="plain"
      rows={1}
      value={draft}
      disabled={isReadOnly}
      aria-label={t('chat.message')}
      placeholder={t('chat.placeholder')}
      className="block max-h-[min(12rem,30vh)] w-full resize-none overflow-y-auto bg-transparent px-3.5 pt-3 pb-1 field-sizing-content"
      onChange={({ target }) => setState({ draft: target.value })}
      onKeyDown={sendOnEnter}
      onCompositionStart={() => composition.start()}
      onCompositionEnd={() => composition.end()}
      onPaste={(event) => {
        if (stagePastedFiles([...event.clipboardData.files])) event.preventDefault();
      }}
    />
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
    <IconButton
      id="send"
      icon={isStop ? Square : ArrowUp}
      label={t(`chat.${action ?? 'send'}`)}
      tone={isStop ? 'secondary' : 'primary'}
      disabled={!action}
      className={cx(
        roundButton,
        'ml-auto disabled:bg-pressed disabled:text-muted disabled:opacity-100',
        isStop && '*:size-3 *:fill-current',
      )}
      onClick={({ detail: clickCount }) => {
        // The second click of a double click on "send" would land on "stop".
        if (!isStop) submitComposer();
        else if (clickCount < 2) stopRun();
        focusComposer();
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
