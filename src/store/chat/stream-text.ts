// Appends the agent's streamed text to a conversation. A chunk may be an increment or the whole
// text so far, and a machine marker may be split anywhere.
import { asProse, stripInlineMarkers } from './hidden-markers.ts';
import {
  type ChatMessage,
  displayTime,
  isStructuredAssistantCard,
  newMessageId,
} from './message.ts';

/** The state of the agent's current turn in a chat. */
export interface ChatTurn {
  /** Its first text starts a new bubble. */
  isNew: boolean;
  /** The turn's bubble. Notices and queued messages may follow it. */
  messageId?: string | undefined;
  /** The start of a marker, held back until the rest arrives. */
  pendingSuffix: string;
}

export interface StreamState {
  messages: ChatMessage[];
  turn: ChatTurn;
}

const markerStarts = ['<!--KIVO_', '<!--KIVOSTRELL_', '<!--V', '<!--D', '<!--Q', '<!--S'];
const markerWindow = 1500;

export function appendStreamedText(state: StreamState, chunk: string): StreamState {
  const { turn } = state;
  const target = findTextTarget(state.messages, turn.messageId);
  const before = target?.role === 'assistant' && !turn.isNew ? target.content : '';
  const fresh = before ? withoutRepetition(before, chunk) : chunk;
  if (fresh === undefined) return state;

  const { text, pendingSuffix } = splitUnfinishedMarker(
    stripInlineMarkers(turn.pendingSuffix + fresh),
  );
  const messages = text ? joinText(state, target, text) : state.messages;
  // Many models begin with blank lines. The turn stays new until real text opens its bubble.
  const hasBegun = turn.isNew && messages !== state.messages;
  const begun = hasBegun && { isNew: false, messageId: messages.at(-1)?.id };
  return { messages, turn: { ...turn, ...begun, pendingSuffix } };
}

/**
 * The bubble of the running turn; else the last message, or the nearest earlier prose of the agent
 * when the last one is a card.
 */
export function findTextTarget(
  messages: ChatMessage[],
  turnMessageId?: string,
): ChatMessage | undefined {
  const ofTurn = turnMessageId && messages.findLast(({ id }) => id === turnMessageId);
  if (ofTurn) return ofTurn;
  const last = messages.at(-1);
  if (!last || !isCard(last)) return last;
  return messages.findLast((message) => message.role === 'assistant' && !isCard(message)) ?? last;
}

export function isCard(message: ChatMessage): boolean {
  if (message.a2aSource) return true;
  return message.role === 'assistant' && isStructuredAssistantCard(message.content);
}

function joinText(
  { messages, turn }: StreamState,
  target: ChatMessage | undefined,
  text: string,
): ChatMessage[] {
  if (turn.isNew || target?.role !== 'assistant' || isCard(target)) {
    // A blank chunk between two turns would flash up as an empty bubble.
    if (!text.trim()) return messages;
    const added: ChatMessage = {
      id: newMessageId(),
      role: 'assistant',
      content: asProse(text),
      timestamp: displayTime(),
    };
    return [...messages, added];
  }
  const fresh = target.content ? withoutRepetition(target.content, text) : text;
  const isBlankRest = fresh !== text && !fresh?.trim();
  if (fresh === undefined || isBlankRest) return messages;
  return replaceMessage(messages, target, { content: asProse(target.content + fresh) });
}

/** The part of `chunk` that is new. Undefined when it only repeats the text before it. */
function withoutRepetition(before: string, chunk: string): string | undefined {
  if (chunk.length <= 20) return chunk;
  if (before.endsWith(chunk)) return undefined;
  const fresh = chunk.startsWith(before) ? chunk.slice(before.length) : chunk;
  return fresh.length > 50 && before.includes(fresh) ? undefined : fresh;
}

function splitUnfinishedMarker(text: string): { text: string; pendingSuffix: string } {
  const windowStart = Math.max(0, text.length - markerWindow);
  const start = text.lastIndexOf('<!--');
  if (start >= windowStart && !text.includes('-->', start)) {
    const candidate = text.slice(start);
    if (mayBeMarker(candidate)) {
      return { text: text.slice(0, start), pendingSuffix: candidate };
    }
  }
  // The chunk may also end inside the "<!--" itself.
  const opening = /<(?:!-?)?$/.exec(text.slice(-3))?.[0] ?? '';
  return { text: text.slice(0, text.length - opening.length), pendingSuffix: opening };
}

/** A chunk may end anywhere in a marker's name, so a prefix of a name counts too. */
const mayBeMarker = (candidate: string) =>
  markerStarts.some((start) => candidate.startsWith(start) || start.startsWith(candidate));

export function replaceMessage(
  messages: ChatMessage[],
  target: ChatMessage,
  patch: Partial<ChatMessage>,
): ChatMessage[] {
  return messages.map((message) => (message === target ? { ...message, ...patch } : message));
}
