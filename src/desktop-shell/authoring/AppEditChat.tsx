import { useEffect, useState } from 'react';
import { APP_CONTENT_UPDATED_EVENT, onAppEvent } from '../../store/apps/app-events.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { editChatAgentId } from '../../store/chat/message.ts';
import type { BranchSession } from '../branch/branch-session.ts';
import { AuthoringChat } from './AuthoringChat.tsx';
import { PageHost } from './host/page-host.ts';

interface AppEditChatProps {
  appId: string;
  branch: BranchSession;
  /** A hidden chat goes on following its run. */
  hidden: boolean;
}

/** The chat beside an installed app. Its runs change the branch copy. */
export function AppEditChat({ appId, branch, hidden }: AppEditChatProps) {
  const [host] = useState(
    () =>
      new PageHost({
        appId,
        existingApp: true,
        preparePrompt: (prompt) => branch.preparePrompt(prompt),
        onBusy: () => branch.beginRun(),
        onDelivered: () => branch.noteDelivery(),
        onSettled: () => branch.endRun(),
      }),
  );
  useEffect(
    () =>
      onAppEvent(APP_CONTENT_UPDATED_EVENT, appId, ({ op }) => {
        if (op === 'discard') host.reportDiscard();
      }),
    [appId, host],
  );
  useEffect(() => {
    const { markUnread, clearUnread } = useChatStore.getState();
    const bucket = editChatAgentId(appId);
    if (!hidden) return clearUnread(bucket);
    return host.state.subscribe(({ isBusy }, before) => {
      if (before.isBusy && !isBusy) markUnread(bucket);
    });
  }, [appId, host, hidden]);
  return <AuthoringChat host={host} hidden={hidden} />;
}
