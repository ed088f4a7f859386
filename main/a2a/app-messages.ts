// Messages from app pages to the main chat, and the way back for their events.
import { replaceInvisible } from '@kivostrell/node-kit/invisible-text';
import {
  type A2AEvent,
  type A2AMessageEnvelope,
  type A2AParticipant,
  channelBetween,
  MAIN_PARTICIPANT,
  makeA2AId,
  messageIdOf,
} from '../../contracts/a2a/records.ts';
import type { ActionPayload, ActionReply } from '../../contracts/app-bridge/actions.ts';
import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import type { Caller } from '../ipc/registry.ts';
import { type A2AService, getA2AService } from './a2a-service.ts';

const BRIDGE_ROUTE_TTL_MS = 3_600_000;
/** The user is asked about each task, and the main chat runs them one after the other. */
const MAX_OPEN_TASKS = 3;

type Input = ActionPayload<'a2a.sendToMain'>;
type Result = ActionReply<'a2a.sendToMain'>;
type Frame = Pick<Caller, 'frameId' | 'send' | 'onGone'>;

interface Route {
  appId: string;
  createdAt: number;
  /** Added to each event, so that the page can tell which of its messages it is about. */
  labels: Omit<Result, 'status'>;
}

export class AppMessages {
  readonly #service: A2AService;
  readonly #routes = new Map<string, Route>();
  readonly #subscribers = new Map<string, { appId: string; frame: Frame }>();

  constructor(service: A2AService) {
    this.#service = service;
    service.bus.on('event', (event) => this.#forward(event));
  }

  subscribe(appId: string, frame: Frame): void {
    if (this.#subscribers.has(frame.frameId)) return;
    this.#subscribers.set(frame.frameId, { appId, frame });
    frame.onGone(() => this.#subscribers.delete(frame.frameId));
  }

  /** The sender is the app that owns the calling page; the input cannot name one. */
  sendToMain(appId: string, input: Input): Result {
    const { displayText, clientMessageId, idempotencyKey, scope } = input;
    const unlisted: A2AParticipant = { kind: 'app', appId, displayName: appId };
    const from = this.#service.registry.find(unlisted)?.participant ?? unlisted;
    const scopeKey = scope ? `_${`${scope.kind}:${scope.id}`.slice(0, 96)}` : '';
    // The bus has one index of keys for all senders. An app's key cannot contain a slash.
    const key = idempotencyKey && `${appId}/${idempotencyKey}`;
    const { bus } = this.#service;
    const isOwn = (task: A2AMessageEnvelope) => task.from.appId === appId && !task.context;
    const open = bus.listPending(MAIN_PARTICIPANT).filter(isOwn);
    if (open.length >= MAX_OPEN_TASKS && !(key && bus.isKnownKey(key))) {
      const message = `${open.length} tasks of this app are still open`;
      throw new BridgeError('RATE_LIMITED', message);
    }
    const ids = {
      correlationId: makeA2AId('corr'),
      channelId: channelBetween(from, MAIN_PARTICIPANT) + scopeKey,
    };
    const { messageId, status } = this.#service.send({
      ...ids,
      from,
      to: MAIN_PARTICIPANT,
      text: buildMainChatText(input),
      ...(key && { idempotencyKey: key }),
    });

    // A repeated send follows the first one, which may have been answered already.
    const held = bus.find(messageId);
    const { correlationId, channelId } = held?.envelope ?? ids;
    const labels = {
      messageId,
      correlationId,
      channelId,
      ...(clientMessageId && { clientMessageId }),
      ...(displayText && { displayText }),
      ...(scope && { scope }),
    };
    this.#routes.set(messageId, { appId, createdAt: Date.now(), labels });
    if (held?.completion) this.#forward({ type: 'completion', completion: held.completion });
    return { ...labels, status };
  }

  #forward(event: A2AEvent): void {
    for (const [messageId, { createdAt }] of this.#routes) {
      if (Date.now() - createdAt > BRIDGE_ROUTE_TTL_MS) this.#routes.delete(messageId);
    }
    const route = this.#routes.get(messageIdOf(event));
    if (!route) return;
    if (event.type === 'completion') this.#routes.delete(route.labels.messageId);
    const payload = { event: 'a2a:event', data: { ...event, ...route.labels } };
    for (const { appId, frame } of this.#subscribers.values()) {
      if (appId === route.appId) frame.send('kivo:event', payload);
    }
  }
}

/** The user approves this text, so the agent must not find more in it than they see. */
function buildMainChatText({ text, contextText }: Input): string {
  const task = replaceInvisible(text, '').trim();
  const context = replaceInvisible(contextText ?? '', '').trim();
  return context ? `${task}\n\n<app_context>\n${context}\n</app_context>` : task;
}

let appMessages: AppMessages | undefined;
export const getAppMessages = () => (appMessages ??= new AppMessages(getA2AService()));
