import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { editChatAgentId, MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { useKivoAgentBridge } from './bridge-store.ts';

/** Asks whether a run that broke off may go on. The question outlives a reload. */
export function offerResume(
  appId: string,
  agentId = appId === MAIN_CHAT_APP_ID ? MAIN_CHAT_BUCKET : editChatAgentId(appId),
): void {
  const { locale, setActiveGate } = useUIStore.getState();
  const isChinese = locale === 'zh';
  useKivoAgentBridge.setState({ resumableAppId: appId });
  useChatStore.getState().save();
  setActiveGate({
    id: `resume-${appId}`,
    type: 'pause',
    title: isChinese ? '任务中断了，要继续吗？' : 'The task was interrupted. Continue?',
    options: [
      { id: 'resume', label: isChinese ? '继续' : 'Continue' },
      { id: 'restart', label: isChinese ? '重新开始' : 'Start over' },
      { id: 'cancel', label: isChinese ? '取消' : 'Cancel', variant: 'danger' },
    ],
    meta: { action: 'resume', appId, agentId },
  });
}
