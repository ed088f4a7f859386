import { enterQuestion, watchQuestions } from '@kivostrell/ui';
import { desktopAPI } from '../desktop-api.ts';
import { isUrgent } from '../store/ui/gate-slice.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { showChat } from './sessions/change-session.ts';

/** Lets F6 lead from any page to the questions of this one, and back. */
export function followQuestions(): void {
  const api = desktopAPI();
  let isOnScreen = false;
  /** The user has pressed F6, and the question's chat is about to appear. */
  let isExpected = false;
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
      if (hasQuestions && isExpected) enterQuestion();
      isExpected = false;
    },
    onEntered: () => api?.enterQuestion?.(),
    onLeft: () => api?.leaveQuestion?.(),
  });
  useUIStore.subscribe(report);
  api?.onEnterQuestion?.(() => {
    if (enterQuestion()) return;
    isExpected = true;
    showChat();
  });
}
