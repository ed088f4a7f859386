import { useBridgeFor } from '../../bridge/use-bridge.ts';
import { useT } from '../../store/translate.ts';
import { ModelSwitch } from '../onboarding/ModelSwitch.tsx';
import { FileDropZone } from './attachments/FileDropZone.tsx';
import { Composer } from './composer/Composer.tsx';
import { MessageList } from './list/MessageList.tsx';
import { AnswerAnnouncer } from './status/AnswerAnnouncer.tsx';
import { RunStatusBar } from './status/RunStatusBar.tsx';

export function ChatView({ agentId }: { agentId: string }) {
  const t = useT();
  const { sending, typing, toolUseStatus } = useBridgeFor(agentId);
  return (
    <FileDropZone>
      <h1 className="sr-only">{t('shell.chat')}</h1>
      <MessageList
        // A list of its own for each chat, opened at its end.
        key={agentId}
        agentId={agentId}
        isAnswering={sending}
        showsStatus={typing || toolUseStatus !== null}
        tools={toolUseStatus}
      />
      <AnswerAnnouncer key={`${agentId} status`} isAnswering={sending} />
      <RunStatusBar agentId={agentId} />
      <ModelSwitch />
      <Composer agentId={agentId} />
    </FileDropZone>
  );
}
