// What is said in a run, kept on disk as it is said and short enough for the model.
import type { WarningEvent } from '../events.ts';
import { messageOf } from '../message-of.ts';
import type { Message } from '../sessions/session-log.ts';
import {
  compactAt,
  guessTokens,
  splitForSummary,
  summaryMessage,
  summaryRequest,
  transcriptOf,
} from './compaction.ts';

/** Where a run keeps what is said. */
export interface Transcript {
  messages: Message[];
  append(messages: Message[], isPartial?: boolean): Promise<void>;
  replace(messages: Message[]): Promise<void>;
}

/**
 * The model needs its thoughts while it works on one word of the user. Later they only take room,
 * and another model would refuse them.
 */
export function withoutOldThoughts(messages: Message[]): Message[] {
  const latest = messages.findLastIndex(
    ({ role, content }) => role === 'user' && content.some((part) => part.type === 'text'),
  );
  return messages.flatMap((message, at) => {
    if (message.role !== 'assistant' || at > latest) return [message];
    const content = message.content.filter((part) => part.type !== 'reasoning');
    return content.length > 0 ? [{ ...message, content }] : [];
  });
}

/** For a model without eyes, which takes over a talk that holds images. */
export const withoutImages = (messages: Message[]): Message[] =>
  messages.map((message) =>
    message.role === 'user'
      ? {
          ...message,
          content: message.content.map((part) =>
            part.type === 'file' ? { type: 'text', text: '(an image that you cannot see)' } : part,
          ),
        }
      : message,
  );

export class Talk {
  readonly #transcript: Transcript;
  readonly #maxTokens: number;
  readonly #warn: (warning: WarningEvent) => void;
  /** What the provider last counted, and for how many messages. */
  #counted = { tokens: 0, messages: 0 };

  constructor(transcript: Transcript, maxTokens: number, warn: (warning: WarningEvent) => void) {
    this.#transcript = transcript;
    this.#maxTokens = maxTokens;
    this.#warn = warn;
  }

  get messages(): Message[] {
    return this.#transcript.messages;
  }

  say(message: Message, isPartial = false): Promise<void> {
    this.messages.push(message);
    return this.#save(this.#transcript.append([message], isPartial));
  }

  /** The provider has counted the whole prompt. */
  count(tokens: number): void {
    this.#counted = { tokens, messages: this.messages.length };
  }

  /** `instructionTokens` come on top of the messages. */
  isTooLong(instructionTokens: number): boolean {
    const { tokens, messages } = this.#counted;
    const guessed = instructionTokens + guessTokens(this.messages);
    const counted = tokens + guessTokens(this.messages.slice(messages));
    // Some relays count badly, so a count far below our guess is not believed.
    const size = tokens ? Math.max(counted, guessed / 2) : guessed;
    return size > this.#maxTokens * compactAt;
  }

  /** Puts a summary in the place of the older part. */
  async compact(summarize: (request: string) => Promise<string>): Promise<void> {
    const { older, kept } = splitForSummary(this.messages, this.#maxTokens);
    if (older.length === 0) return;
    // Half the context leaves room for the notes, whatever the text is made of.
    const longest = this.#maxTokens / 2;
    const course = transcriptOf(older, 2_000).slice(-longest);
    const notes = await summarize(`${course}\n\n${summaryRequest}`);
    // Without the model's notes the bare course of events has to do.
    const summary = notes || transcriptOf(older, 200).slice(-longest / 8);
    const messages = [summaryMessage(summary), ...kept];
    await this.#save(this.#transcript.replace(messages));
    this.messages.splice(0, this.messages.length, ...messages);
    this.#counted = { tokens: 0, messages: 0 };
  }

  /** A full disk ends no talk. */
  async #save(writing: Promise<void>) {
    await writing.catch((error) => {
      const detail = messageOf(error);
      const message = 'This talk could not be saved.';
      this.#warn({ type: 'warning', category: 'session_save_failed', message, detail });
    });
  }
}
