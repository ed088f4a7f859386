import type { SendOptions } from '@kivostrell/agent-sdk/client';
import {
  AttachButton,
  Chips,
  Composer,
  ComposerButton,
  MessageField,
  Spinner,
} from '@kivostrell/ui';
import { ArrowUp, File as FileIcon, Folder, Image, Square } from 'lucide-react';
import { useEffect, useId, useMemo, useState } from 'react';
import { formatAttachmentLine } from '../../contracts/attachment-line.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { pastedPartsOf } from '../../contracts/pasted-parts.ts';
import { MentionMenu, mentionOptionId } from '../desktop-shell/a2a/MentionMenu.tsx';
import {
  type A2AMentionOption,
  isForOwnAgent,
  resolveA2AMention,
} from '../desktop-shell/a2a/mention-resolver.ts';
import { useMentions } from '../desktop-shell/a2a/use-mentions.ts';
import { focusComposer, isComposerFocused } from '../desktop-shell/chat/composer/focus.ts';
import { usePaneFileDrop } from '../desktop-shell/pane-file-drop.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { t, useT } from '../store/translate.ts';
import {
  type Attachment,
  removeAttachments,
  stageFile,
  stageFolder,
  useAttachments,
} from './attachments.ts';
import { postToPanel } from './panel-link.ts';

export interface Submission
  extends Pick<SendOptions, 'attachments' | 'attachedPaths' | 'pastedTexts'> {
  text: string;
  /** What the transcript shows. */
  label: string;
}

interface AgentComposerProps {
  appId: string;
  mentionOptions: readonly A2AMentionOption[];
  isAnswering: boolean;
  onSend(submission: Submission): Promise<unknown>;
  onStop(): void;
}

const icons = { image: Image, file: FileIcon, folder: Folder };

export function AgentComposer(props: AgentComposerProps) {
  const { appId, mentionOptions, isAnswering, onSend, onStop } = props;
  const t = useT();
  // The quick replies in an answer write to this draft too.
  const draft = useChatStore((state) => state.inputText);
  const { setInputText: setDraft } = useChatStore.getState();
  const staged = useAttachments();
  const [notice, setNotice] = useState('');
  const others = useMemo(
    () => mentionOptions.filter(({ id }) => id !== appId),
    [mentionOptions, appId],
  );
  const mentions = useMentions(others, draft, setDraft);
  const listId = useId();
  const hasContent = Boolean(draft.trim()) || staged.some(({ state }) => state !== 'failed');

  const noteSkipped = (isStaged: boolean) => setNotice(isStaged ? '' : t('appAgent.filesSkipped'));
  const addFiles = (files: File[]) => noteSkipped(files.map(stageFile).every(Boolean));
  usePaneFileDrop(addFiles);
  useEffect(() => {
    const takeFocus = () => document.hasFocus() && isComposerFocused() && focusComposer();
    takeFocus();
    addEventListener('focus', takeFocus);
    return () => removeEventListener('focus', takeFocus);
  }, []);

  const submit = async () => {
    if (!hasContent) return;
    if (staged.some(({ state }) => state === 'uploading')) {
      return setNotice(t('appAgent.stillUploading'));
    }
    const text = draft.trim();
    setDraft('');
    setNotice('');
    const route = resolveA2AMention(text, mentionOptions);
    // Other agents take text only, so the attachments stay.
    if (!isForOwnAgent(text, route, appId)) return postToPanel({ type: 'send-a2a', text });
    removeAttachments(staged);
    const ownText = (route.status === 'ok' && route.strippedText) || text;
    try {
      await onSend(compose(ownText, staged));
    } catch (error) {
      setDraft(useChatStore.getState().inputText || draft);
      useAttachments.setState((now) => [...staged, ...now], true);
      setNotice(t('appAgent.failed', { error: messageOf(error) }));
    }
  };
  return (
    <div className="px-3.5 pb-2.5">
      <p role="status" className="text-xs text-warn-text not-empty:pb-1.5">
        {notice}
      </p>
      <Composer>
        <MentionMenu id={listId} label={t('appAgent.mentions')} {...mentions} />
        <Chips
          chips={staged.map((attachment) => ({
            id: attachment.id,
            name: attachment.name,
            detail: attachment.state === 'failed' ? t('appAgent.uploadFailed') : '',
            icon: <AttachmentIcon {...attachment} />,
            onRemove: () => removeAttachments([attachment]),
          }))}
          removeLabel={(chip) => t('composer.removeItem', chip)}
        />
        <MessageField
          data-composer-input=""
          value={draft}
          label={t('appAgent.placeholder')}
          aria-autocomplete="list"
          aria-controls={mentions.selected && listId}
          aria-activedescendant={mentions.selected && mentionOptionId(mentions.selected)}
          className="max-h-40 min-h-9 text-[13px]"
          onChange={setDraft}
          takeKey={mentions.handleKeyDown}
          onSend={() => void submit()}
          onPasteFiles={addFiles}
        />
        <div className="flex items-center gap-0.5 p-1.5">
          <AttachButton label={t('composer.attachFiles')} onFiles={addFiles} />
          <ComposerButton
            icon={Folder}
            label={t('appAgent.attachFolder')}
            className="mr-auto"
            onClick={() => stageFolder().then(noteSkipped)}
          />
          {isAnswering && (
            <ComposerButton
              icon={Square}
              label={t('appAgent.stop')}
              className="text-danger-text *:size-3 *:fill-current"
              onClick={onStop}
            />
          )}
          <ComposerButton
            icon={ArrowUp}
            label={t('shell.send')}
            tone="primary"
            disabled={!hasContent}
            onClick={() => void submit()}
          />
        </div>
      </Composer>
    </div>
  );
}

function AttachmentIcon({ kind, state }: Attachment) {
  const t = useT();
  const Icon = icons[kind];
  return state === 'uploading' ? <Spinner label={t('appAgent.uploading')} /> : <Icon />;
}

function compose(text: string, staged: Attachment[]): Submission {
  const attachedPaths = staged.flatMap(({ path }) => path ?? []);
  const paths = attachedPaths.length > 0 && `[Attached files: ${attachedPaths.join(', ')}]`;
  const names =
    staged.length > 0 &&
    formatAttachmentLine(staged.map(({ name }) => name).join(t('composer.listSeparator')));
  return {
    text: [text, paths].filter(Boolean).join('\n\n'),
    label: [text, names].filter(Boolean).join('\n'),
    attachments: staged.flatMap(({ block }) => block ?? []),
    attachedPaths,
    pastedTexts: pastedPartsOf(text),
  };
}
