import { enterQuestion, watchQuestions } from '@kivostrell/ui';
import { desktopAPI } from '../desktop-api.ts';
import { isUrgent } from '../store/ui/gate-slice.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { focusComposer } from './chat/composer/focus.ts';
import { showChat } from './sessions/change-session.ts';

/** Lets F6 lead from any page to the questions of this one, and back. */
export function followQuestions(): void {
  const api = desktopAPI();
  let isOnScreen = false;
  /** F6 has led the user to a chat that wasn't shown. */
  let hasOpenedChat = false;
  let isReported = false;
  const report = () => {
    const { activeGate } = useUIStore.getState();
    const isWaiting = isOnScreen || (activeGate !== null && isUrgent(activeGate));
    if (isWaiting !== isReported) api?.setQuestionWaiting?.(isWaiting);
    isReported = isWaiting;
  };
  watchQuestions({
    onChange(hasQuestions) {
      isOnScreen = hasQuestions;
      report();
    },
    onEntered: async () => (await api?.enterQuestion?.()) ?? false,
    onLeft(isFromOtherPage) {
      // After F6 has opened the chat, the page that the user came from is out of sight.
      if (isFromOtherPage && !hasOpenedChat) api?.leaveQuestion?.();
      else setTimeout(focusComposer);
      hasOpenedChat = false;
    },
  });
  useUIStore.subscribe(report);
  api?.onEnterQuestion?.(() => {
    if (enterQuestion()) return;
    hasOpenedChat = true;
    showChat();
    const enterOnceShown = (framesLeft: number) => {
      if (!enterQuestion() && framesLeft > 0)
        requestAnimationFrame(() => enterOnceShown(framesLeft - 1));
    };
    enterOnceShown(60);
  });
}
