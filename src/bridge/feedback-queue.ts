// Sends an app's problems back to the agent automatically, at most twice until the user writes
// again, so that agent and shell can't loop on an app.
import { type KivoAgentOp, SKILL_MAP } from '../../contracts/engine/vocabulary.ts';
import { commentSafeJson } from '../../contracts/markers/grammar.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { t } from '../store/translate.ts';
import { resolveMessageBucket } from './buckets.ts';
import type { RunRequest } from './run-types.ts';

interface FeedbackItem {
  text: string;
  appId: string;
  op: KivoAgentOp;
}

const FEEDBACK_MAX_QUEUE = 10;
const FEEDBACK_MAX_ROUNDS = 2;

export class FeedbackQueue {
  private items: FeedbackItem[] = [];
  private rounds = new Map<string, number>();
  /** By app: the conversation that asked for its last change. */
  private suppressNextAutoRepair = new Map<string, string>();
  private readonly dispatch: (run: RunRequest) => Promise<unknown>;
  private readonly hooks: { onQueued(): void; onDrainFailed(): void };

  constructor(
    dispatch: (run: RunRequest) => Promise<unknown>,
    hooks: { onQueued(): void; onDrainFailed(): void },
  ) {
    this.dispatch = dispatch;
    this.hooks = hooks;
  }

  /** False if the app has used up its repairs. */
  add(text: string, appId: string, op: KivoAgentOp = 'debug'): boolean {
    if (!this.hasRoundsLeft(appId)) {
      console.log(`[Feedback] ${appId}: max rounds (${FEEDBACK_MAX_ROUNDS}) reached — dropping`);
      return false;
    }
    const waiting = this.items.find((item) => item.appId === appId);
    if (waiting) {
      waiting.text += `\n\n${text}`;
    } else {
      if (this.items.length >= FEEDBACK_MAX_QUEUE) this.items.shift();
      this.items.push({ text, appId, op });
    }
    this.hooks.onQueued();
    return true;
  }

  /** The repairs sent for the app since the user's last message. */
  roundsOf(appId: string): number {
    return this.rounds.get(appId) ?? 0;
  }

  hasRoundsLeft(appId: string): boolean {
    return this.roundsOf(appId) < FEEDBACK_MAX_ROUNDS;
  }

  /** Whether such feedback would be reported to the user instead of being repaired. */
  holdsBack(appId: string, op: KivoAgentOp): boolean {
    return op === 'update' && this.suppressNextAutoRepair.has(appId);
  }

  /** Dispatches at most one repair and returns whether it did. The user's queued runs wait for it. */
  drain(): boolean {
    const item = this.items[0];
    if (!item) return false;
    const { appId, op, text } = item;
    if (this.holdsBack(appId, op)) {
      const agentId = this.suppressNextAutoRepair.get(appId) ?? bucketOf(appId);
      this.suppressNextAutoRepair.delete(appId);
      this.items.shift();
      notifyEditsSaved(appId, agentId);
      return false;
    }
    this.items.shift();
    const round = this.roundsOf(appId) + 1;
    this.rounds.set(appId, round);
    console.log(`[Feedback] ${appId}: sending round ${round}/${FEEDBACK_MAX_ROUNDS}`);
    const runOp = op === 'monitor' ? 'monitor' : 'debug';
    const request = commentSafeJson({ op: runOp, appId, skill: SKILL_MAP[runOp] });
    this.dispatch({
      message: `<!--KIVOSTRELL_REQUEST:${request}-->\n${text}`,
      appId,
      op: runOp,
      agentId: bucketOf(appId),
      source: 'feedback',
    }).catch((error) => {
      console.warn('[Feedback] dispatch failed:', messageOf(error));
      this.hooks.onDrainFailed();
    });
    return true;
  }

  /** After a change that the user asked for, remaining errors are reported instead of repaired. */
  suppressOnce(appId: string, agentId: string): void {
    this.suppressNextAutoRepair.set(appId, agentId);
  }

  resetRounds(appId: string): void {
    this.rounds.delete(appId);
    this.suppressNextAutoRepair.delete(appId);
  }

  clear(): void {
    this.items = [];
    this.rounds.clear();
    this.suppressNextAutoRepair.clear();
  }
}

function notifyEditsSaved(appId: string, agentId: string): void {
  const message = { role: 'assistant' as const, content: t('bridge.repairLeftOut') };
  useChatStore.getState().addMessage(agentId, message);
  console.log(`[Feedback] ${appId}: auto-repair suppressed after user update — notified user`);
}

const bucketOf = (appId: string) => resolveMessageBucket({ appId, provider: MAIN_CHAT_BUCKET });
