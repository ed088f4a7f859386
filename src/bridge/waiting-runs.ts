// The runs that wait for the current one to end. The user's messages among them say so in their chat
// until their turn comes.
import { useChatStore } from '../store/chat/chat-store.ts';
import { t } from '../store/translate.ts';
import type { PendingRun } from './run-types.ts';

export class WaitingRuns {
  private runs: PendingRun[] = [];

  get all(): PendingRun[] {
    return this.runs;
  }

  get isEmpty(): boolean {
    return this.runs.length === 0;
  }

  /** Whether messages of this chat wait for the end of another chat's run. */
  has(agentId: string): boolean {
    return this.runs.some((run) => run.agentId === agentId);
  }

  add(run: PendingRun): void {
    this.runs.push(run);
    if (run.source !== 'chat') return;
    const notice = { id: noticeId(run), content: t('bridge.messageQueued') };
    useChatStore.getState().addMessage(run.agentId, { role: 'assistant', ...notice });
  }

  /** Removes and returns the run whose turn it is. */
  take(): PendingRun | undefined {
    const run = this.runs.shift();
    if (run) removeNotice(run);
    return run;
  }

  /** Drops the runs of one chat, or all. */
  drop(agentId?: string): void {
    const isDropped = (run: PendingRun) => agentId === undefined || run.agentId === agentId;
    const dropped = this.runs.filter(isDropped);
    this.runs = this.runs.filter((run) => !isDropped(run));
    dropped.forEach(removeNotice);
  }

  /** Puts the runs of an earlier page before those that came since. */
  restore(earlier: readonly PendingRun[]): void {
    this.runs = [...earlier, ...this.runs];
  }
}

const noticeId = ({ runId }: PendingRun) => `queued-${runId}`;

function removeNotice(run: PendingRun): void {
  const { getMessages, setMessages } = useChatStore.getState();
  const messages = getMessages(run.agentId);
  const others = messages.filter(({ id }) => id !== noticeId(run));
  if (others.length < messages.length) setMessages(run.agentId, others);
}
