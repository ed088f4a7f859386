// What an app's agent has exchanged with other agents, derived from the events of the bus.
import { type ChatMessage, isConversationStart } from '@kivostrell/agent-sdk/client';
import {
  type A2AEvent,
  type A2AMessageEnvelope,
  type A2AParticipant,
  isTerminalStatus,
  MAX_A2A_HISTORY,
  messageIdOf,
} from '../../../contracts/a2a/records.ts';
import { t } from '../../store/translate.ts';

export interface OpenExchange {
  envelope: A2AMessageEnvelope;
  /** `in`: a task for this app. `out`: its request to another agent. */
  direction: 'in' | 'out';
  progress: 'pending' | 'queued' | 'delivered' | 'working';
}

export interface Exchanges {
  /** Shown beside the session's transcript, and given to the model as context. */
  history: readonly ChatMessage[];
  open: readonly OpenExchange[];
}

export const taskEntryId = (messageId: string) => `${messageId}:main-message`;
export const isTaskEntry = ({ id }: ChatMessage) => id.endsWith(taskEntryId(''));

export const formatInboundA2AText = ({ from, text }: A2AMessageEnvelope) =>
  t('appAgent.inboundTask', { name: from.displayName, text });

const formatOutboundA2AText = (to: A2AParticipant, text: string) =>
  `@${to.kind === 'main' ? 'main' : to.displayName} ${text}`;

/** Those since the session's present conversation began. */
export function exchangesWithin(
  session: readonly ChatMessage[],
  history: readonly ChatMessage[],
): readonly ChatMessage[] {
  const start = session.findLast(isConversationStart)?.timestamp ?? 0;
  return history.filter(({ timestamp }) => timestamp > start);
}

/** An entry that is already there is not added again. */
export function withEntry(exchanges: Exchanges, entry: ChatMessage): Exchanges {
  const { history } = exchanges;
  if (history.some(({ id }) => id === entry.id)) return exchanges;
  return { ...exchanges, history: [...history, entry].slice(-MAX_A2A_HISTORY) };
}

export function applyBusEvent(exchanges: Exchanges, event: A2AEvent, appId: string): Exchanges {
  const id = messageIdOf(event);
  const known = exchanges.open.find(({ envelope }) => envelope.id === id);
  if (event.type === 'message') return known ? exchanges : begin(exchanges, event.envelope, appId);
  if (!known) return exchanges;
  const close = () => ({ ...exchanges, open: exchanges.open.filter((one) => one !== known) });
  const advance = (progress: OpenExchange['progress']) => ({
    ...exchanges,
    open: exchanges.open.map((one) => (one === known ? { ...one, progress } : one)),
  });

  switch (event.type) {
    case 'completion': {
      const { text: content, createdAt: timestamp } = event.completion;
      const reply = { id: `${id}:main-reply`, role: 'assistant', content, timestamp } as const;
      const sender = known.envelope.to.displayName;
      return known.direction === 'out' ? withEntry(close(), { ...reply, sender }) : close();
    }
    case 'status':
      // A completion follows the other terminal statuses.
      if (event.status === 'cancelled') return close();
      if (isTerminalStatus(event.status)) return exchanges;
      return event.status === 'claimed' || event.status === 'running'
        ? advance('working')
        : exchanges;
    case 'delivery_ack':
      if (event.ack.status === 'rejected') return close();
      return known.progress === 'pending' ? advance(event.ack.status) : exchanges;
    case 'claim_ack':
      return event.ack.status === 'claimed' ? advance('working') : exchanges;
  }
}

function begin(exchanges: Exchanges, envelope: A2AMessageEnvelope, appId: string): Exchanges {
  const { id, from, to, text, createdAt: timestamp } = envelope;
  if (to.appId !== appId && from.appId !== appId) return exchanges;
  const isTask = to.appId === appId;
  const opened: OpenExchange = isTask
    ? { envelope, direction: 'in', progress: 'queued' }
    : { envelope, direction: 'out', progress: 'pending' };
  const entry = isTask
    ? { id: taskEntryId(id), content: formatInboundA2AText(envelope) }
    : { id: `${id}:app-request`, content: formatOutboundA2AText(to, text) };
  const open = [...exchanges.open, opened];
  return withEntry({ ...exchanges, open }, { ...entry, role: 'user', timestamp });
}
