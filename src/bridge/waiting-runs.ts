// The runs that wait for the current one to end. The user's messages among them say so in their chat
// until their turn comes.
import { useChatStore } from '../store/chat/chat-store.ts';
import type { ChatMessage } from '../store/chat/message.ts';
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
    if (!run) return undefined;
    removeNotice(run);
    const others = this.runs.filter(({ agentId }) => agentId === run.agentId);
    moveBelowAnswer(run.agentId, [run, ...others]);
    return run;
  }

  /** Drops the runs of one chat, or all. */
  drop(agentId?: string): void {
    const isDropped = (run: PendingRun) => agentId === undefined || run.agentId === agentId;
    const dropped = this.runs.filter(isDropped);
    this.runs = this.runs.filter((run) => !isDropped(run));
    for (const run of dropped) {
      removeNotice(run);
      markAsUndelivered(run);
    }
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

/** The answer to an earlier message may have begun after these messages were written. */
function moveBelowAnswer(agentId: string, runs: readonly PendingRun[]): void {
  const { getMessages, setMessages } = useChatStore.getState();
  const messages = getMessages(agentId);
  const ids = new Set(runs.flatMap((run) => [run.messageId, noticeId(run)]));
  const end = 1 + messages.findLastIndex(({ id, role }) => role === 'assistant' && !ids.has(id));
  const moved: ChatMessage[] = [];
  const kept: ChatMessage[] = [];
  let isMoved = false;
  for (const message of messages.slice(0, end).reverse()) {
    // The files of a message precede it.
    isMoved = ids.has(message.id) || (isMoved && Boolean(message.attachment));
    (isMoved ? moved : kept).push(message);
  }
  if (moved.length === 0) return;
  setMessages(agentId, [...kept.reverse(), ...moved.reverse(), ...messages.slice(end)]);
}

/** The agent learns of the user's text with the next one. Texts of others would count as the user's. */
function markAsUndelivered({ agentId, messageId, holdsAppText }: PendingRun): void {
  if (!messageId || holdsAppText) return;
  const { getMessages, setMessages } = useChatStore.getState();
  const mark = (one: ChatMessage): ChatMessage =>
    one.id === messageId ? { ...one, isUndelivered: true } : one;
  setMessages(agentId, getMessages(agentId).map(mark));
}
