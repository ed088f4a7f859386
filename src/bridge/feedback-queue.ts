// Problems of an app that go back to the agent by themselves, at most twice until the user writes
// again, so that agent and shell can't loop on an app.
import { type KivoAgentOp, SKILL_MAP } from '../../contracts/engine/vocabulary.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { getT } from '../store/ui/ui-store.ts';
import { resolveMessageBucket } from './buckets.ts';
import { commentSafeJson } from './markers.ts';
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
  private suppressNextAutoRepair = new Set<string>();
  private readonly dispatch: (run: RunRequest) => Promise<unknown>;
  private readonly hooks: { onQueued(): void; onDrainFailed(): void };

  constructor(
    dispatch: (run: RunRequest) => Promise<unknown>,
    hooks: { onQueued(): void; onDrainFailed(): void },
  ) {
    this.dispatch = dispatch;
    this.hooks = hooks;
  }

  add(text: string, appId: string, op: KivoAgentOp = 'debug'): void {
    if ((this.rounds.get(appId) ?? 0) >= FEEDBACK_MAX_ROUNDS) {
      console.log(`[Feedback] ${appId}: max rounds (${FEEDBACK_MAX_ROUNDS}) reached — dropping`);
      return;
    }
    const waiting = this.items.find((item) => item.appId === appId);
    if (waiting) {
      waiting.text += `\n\n${text}`;
    } else {
      if (this.items.length >= FEEDBACK_MAX_QUEUE) this.items.shift();
      this.items.push({ text, appId, op });
    }
    this.hooks.onQueued();
  }

  /** Sends at most one run; true when it did, and queued runs of the user wait for its end. */
  drain(): boolean {
    const item = this.items[0];
    if (!item) return false;
    const { appId, op, text } = item;
    if (op === 'update' && this.suppressNextAutoRepair.delete(appId)) {
      this.items.shift();
      this.tellEditsAreSaved(appId);
      return false;
    }
    this.items.shift();
    const round = (this.rounds.get(appId) ?? 0) + 1;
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

  /** After a change that the user asked for, errors that remain are told, not repaired. */
  suppressOnce(appId: string): void {
    this.suppressNextAutoRepair.add(appId);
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

  private tellEditsAreSaved(appId: string): void {
    const message = { role: 'assistant' as const, content: getT().repairLeftOut };
    useChatStore.getState().addMessage(bucketOf(appId), message);
    console.log(`[Feedback] ${appId}: auto-repair suppressed after user update — notified user`);
  }
}

const bucketOf = (appId: string) => resolveMessageBucket({ appId, provider: MAIN_CHAT_BUCKET });
