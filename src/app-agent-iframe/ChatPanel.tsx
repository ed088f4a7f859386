// The conversation of one agent session, rendered with the main chat's components.
import {
  type AgentSession,
  type ChatMessage,
  isConversationStart,
  isUnfinished,
} from '@kivostrell/agent-sdk/client';
import { Button, FileDropZone } from '@kivostrell/ui';
import { useState, useSyncExternalStore } from 'react';
import { readExportedTools } from '../../contracts/manifest/app-agent.ts';
import { buildA2AContextualMessage } from '../desktop-shell/app-agent/a2a-context.ts';
import { exchangesWithin, isTaskEntry } from '../desktop-shell/app-agent/exchanges.ts';
import type { PageInit } from '../desktop-shell/app-agent/frame-protocol.ts';
import { focusComposer } from '../desktop-shell/chat/composer/focus.ts';
import { matchKnownError } from '../desktop-shell/chat/errors/known-errors.ts';
import { estimateHeight } from '../desktop-shell/chat/list/estimate-height.ts';
import { RowList } from '../desktop-shell/chat/list/RowList.tsx';
import { MessageRow } from '../desktop-shell/chat/MessageRow.tsx';
import { AnswerAnnouncer } from '../desktop-shell/chat/status/AnswerAnnouncer.tsx';
import { ToolStatusIndicator } from '../desktop-shell/chat/status/ToolStatusIndicator.tsx';
import { dropOnPane } from '../desktop-shell/pane-file-drop.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { useT } from '../store/translate.ts';
import { AgentComposer, type Submission } from './AgentComposer.tsx';
import { type TranscriptRow, TranscriptRows } from './transcript-rows.ts';

export function ChatPanel({ session, init }: { session: AgentSession; init: PageInit }) {
  const t = useT();
  const { externalMessages, locale } = init;
  const own = useSyncExternalStore(session.subscribe, session.getMessages);
  const [transcript] = useState(() => new TranscriptRows());
  // A task is in the session's own transcript once it has started.
  const external = externalMessages.filter((message) => !isTaskEntry(message));
  const messages = [...own, ...external].sort((one, other) => one.timestamp - other.timestamp);
  const streamingId = own.findLast(isUnfinished)?.id;

  const send = ({ text, label, ...attached }: Submission) =>
    session.send(
      text && buildA2AContextualMessage(text, exchangesWithin(own, externalMessages), locale),
      {
        ...attached,
        displayMessage: label,
        locale,
      },
    );

  return (
    <FileDropZone label={t('composer.dropFiles')} onFiles={dropOnPane}>
      {messages.length === 0 ? (
        <AppAgentWelcome manifest={init.manifest} />
      ) : (
        <RowList<TranscriptRow>
          label={t('appAgent.open')}
          rows={transcript.update(messages)}
          estimateHeight={(row) => (row.kind === 'message' ? estimateHeight(row) : 40)}
          renderRow={(row) => <RowContent row={row} streamingId={streamingId} />}
          followKey={
            messages.findLast((one) => one.role === 'user' || isConversationStart(one))?.id
          }
          onNearTop={() => {}}
        />
      )}
      <AnswerAnnouncer isAnswering={Boolean(streamingId)} readMessages={() => messages} />
      <AgentComposer
        appId={init.manifest.id}
        mentionOptions={init.mentionOptions}
        isAnswering={Boolean(streamingId)}
        onSend={send}
        onStop={() => session.abort()}
      />
    </FileDropZone>
  );
}

function RowContent({ row, streamingId }: { row: TranscriptRow; streamingId: string | undefined }) {
  const t = useT();
  switch (row.kind) {
    case 'message':
      return <MessageRow row={row} isStreaming={row.message.id === streamingId} />;
    case 'sender':
      return (
        <p className="-mb-4 pt-5 text-xs font-medium text-muted">
          {t('appAgent.replyOf', { name: row.answer.sender ?? '' })}
        </p>
      );
    case 'state':
      return <AnswerState answer={row.answer} />;
    case 'start':
      return (
        <p className="flex items-center gap-3 pt-6 text-xs text-muted before:flex-1 before:border-t before:border-line after:flex-1 after:border-t after:border-line">
          {t('appAgent.newConversation')}
        </p>
      );
  }
}

function AnswerState({ answer }: { answer: ChatMessage }) {
  const { status, error = '', errorCode } = answer;
  const t = useT();
  if (status === 'running') return <ToolStatusIndicator tools={null} />;
  if (status === 'error') {
    const known = matchKnownError(error, errorCode);
    if (known) {
      return (
        <div role="alert" className="pt-3 text-[13px] wrap-anywhere">
          <p className="text-danger-text">{t(known.title)}</p>
          <p>{t(known.hint)}</p>
          <p className="text-muted">{t('errorCard.reason', { reason: error })}</p>
        </div>
      );
    }
    return (
      <p role="alert" className="pt-3 text-[13px] wrap-anywhere text-danger-text">
        {t('appAgent.failed', { error })}
      </p>
    );
  }
  const text = t(status === 'aborted' ? 'appAgent.stopped' : 'appAgent.waitingForUser');
  return <p className="pt-3 text-[13px] text-muted">{text}</p>;
}

/** A quick prompt only fills the draft: most tools need more words from the user. */
function AppAgentWelcome({ manifest }: { manifest: object }) {
  const t = useT();
  const pick = (prompt: string) => {
    useChatStore.getState().setInputText(`${prompt}: `);
    focusComposer();
  };
  return (
    <div data-a2a-agent-welcome="" className="m-auto flex flex-col gap-2 p-6 text-center">
      <p className="text-base font-medium">{t('appAgent.welcome')}</p>
      <p className="text-[13px] text-balance text-muted">{t('appAgent.introduction')}</p>
      <div className="mt-2 flex flex-wrap justify-center gap-2">
        {readExportedTools(manifest)
          .slice(0, 4)
          .map(({ name, tooltip = name }) => (
            <Button
              key={name}
              size="sm"
              data-a2a-quick-prompt=""
              className="max-w-full rounded-full"
              onClick={() => pick(tooltip)}
            >
              <span className="truncate">{tooltip}</span>
            </Button>
          ))}
      </div>
    </div>
  );
}
