// The message input. While the agent waits for an answer, its decision card stands above.
import {
  AttachButton,
  Chips,
  ComposerButton,
  MessageField,
  Composer as MessageFrame,
} from '@kivostrell/ui';
import { ArrowUp } from 'lucide-react';
import { useEffect, useId, useRef } from 'react';
import { useBridgeFor } from '../../../bridge/use-bridge.ts';
import { isInProgress } from '../../../store/build-session.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { withMainChatInput } from '../../../store/chat/main-chat-input.ts';
import { draftIdOf, useSessionStore } from '../../../store/sessions/session-store.ts';
import { useT } from '../../../store/translate.ts';
import { MentionMenu, mentionOptionId } from '../../a2a/MentionMenu.tsx';
import { usePaneFileDrop } from '../../pane-file-drop.ts';
import { isAppPackage } from '../attachments/open-file.ts';
import { BottomDecisionCard } from '../gates/BottomDecisionCard.tsx';
import { useGateOf } from '../gates/use-gate.ts';
import { ContextRingButton } from '../model/ContextRingButton.tsx';
import { ModelSelectorButton } from '../model/ModelSelectorButton.tsx';
import { attachFile } from './attach-file.ts';
import { ChatModeToggle } from './ChatModeToggle.tsx';
import { withElements } from './element-blocks.ts';
import { focusComposer, isComposerFocused } from './focus.ts';
import { commandOptionId, SlashCommands } from './SlashCommands.tsx';
import { StopButton } from './StopButton.tsx';
import { type ChatPane, useSendDraft } from './send-draft.ts';
import { useChatMentions } from './use-chat-mentions.ts';
import { useChips } from './use-chips.tsx';
import { usePersistedDraft } from './use-persisted-draft.ts';
import { useSlashCommands } from './use-slash-commands.ts';
import { useStagedFiles } from './use-staged-files.ts';

const largeButton = 'size-9 *:size-5';

export function Composer(props: ChatPane) {
  const gate = useGateOf(props.agentId, props.appId);
  return (
    <div className="mx-auto flex w-full max-w-[51rem] flex-col gap-2 px-6 pb-5">
      <BottomDecisionCard gate={gate} />
      <MessageInput {...props} />
    </div>
  );
}

function MessageInput(pane: ChatPane) {
  const { agentId, appId } = pane;
  const t = useT();
  const draft = useChatStore((state) => state.inputText);
  const { sending, buildSession } = useBridgeFor(agentId, appId);
  const { files, add: addFile, remove: removeFiles } = useStagedFiles(agentId);
  const chips = useChips(files, removeFiles);
  const slash = useSlashCommands(draft);
  const mentions = useChatMentions(pane, draft);
  const sendDraft = useSendDraft(pane);
  const isSending = useRef(false);
  const listId = useId();
  const addFiles = (chosen: File[]) => chosen.forEach(addFile);
  const takeDropped = async (dropped: File[]) => {
    addFiles(dropped.filter(({ name }) => !isAppPackage(name)));
    const packages = dropped.filter(({ name }) => isAppPackage(name));
    if (packages.length === 0) return;
    const { importKivoFile } = await import('../../install/import-package.ts');
    for (const file of packages) await importKivoFile(file);
  };
  usePaneFileDrop(takeDropped);
  usePersistedDraft();
  useEffect(() => {
    if (isComposerFocused()) focusComposer();
  }, []);

  const send = async () => {
    if (mentions.selected) return mentions.pick(mentions.selected);
    if (isSending.current) return;
    isSending.current = true;
    try {
      if (!appId) {
        // The message is for the conversation that is being opened, unless the user goes on to another.
        await useSessionStore.getState().opening?.isOver;
        if (useSessionStore.getState().opening) return;
      }
      foldElementsIntoDraft();
      // Upload the files first, so that the agent can read them when the text arrives.
      const draftId = draftIdOf(useSessionStore.getState());
      for (const staged of files) {
        // The file now appears as a chat message instead.
        removeFiles([staged]);
        await attachFile(agentId, staged.file);
        // The user switched conversations: leave the remaining files staged in the old one.
        if (draftId && draftIdOf(useSessionStore.getState()) !== draftId) return;
      }
      if (!appId) return withMainChatInput(sendDraft);
      sendDraft();
      // Overwrite the app's saved draft, or the sent text would be restored later.
      useChatStore.getState().switchAppInput(appId, appId);
    } finally {
      isSending.current = false;
    }
  };
  const selectedCommand = slash.commands[slash.selectedIndex];
  const selectedOptionId = selectedCommand
    ? commandOptionId(selectedCommand.name)
    : mentions.selected && mentionOptionId(mentions.selected);

  return (
    <MessageFrame>
      <SlashCommands id={listId} {...slash} onSelect={slash.pick} />
      <MentionMenu id={listId} label={t('a2a.mentions')} {...mentions} />
      <Chips chips={chips} removeLabel={(chip) => t('composer.removeItem', chip)} />
      <MessageField
        data-composer-input=""
        value={draft}
        label={t('shell.messageInput')}
        aria-autocomplete="list"
        aria-controls={selectedOptionId && listId}
        aria-activedescendant={selectedOptionId}
        className="max-h-[min(15rem,30vh)] min-h-12 px-4 text-base"
        onChange={(text) => useChatStore.getState().setInputText(text)}
        takeKey={(event) => slash.handleKeyDown(event) || mentions.handleKeyDown(event)}
        onSend={() => void send()}
        onPasteFiles={addFiles}
      />
      <div className="flex items-center gap-2 p-2">
        <AttachButton
          label={t('composer.attachFiles')}
          className={largeButton}
          onFiles={addFiles}
        />
        <ChatModeToggle />
        <span className="flex-1" />
        <ModelSelectorButton />
        <ContextRingButton />
        {(sending || (buildSession && isInProgress(buildSession))) && <StopButton />}
        <ComposerButton
          icon={ArrowUp}
          label={t('shell.send')}
          tone="primary"
          disabled={!draft.trim() && chips.length === 0}
          className={largeButton}
          onClick={() => void send()}
        />
      </div>
    </MessageFrame>
  );
}

function foldElementsIntoDraft(): void {
  const { selectedElements, inputText, setInputText, clearSelectedElements } =
    useChatStore.getState();
  if (selectedElements.length === 0) return;
  setInputText(withElements(selectedElements, inputText));
  clearSelectedElements();
}
