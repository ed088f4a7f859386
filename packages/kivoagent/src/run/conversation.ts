// A run's messages: saved as they are added, and compacted to fit the working context.
import { messageOf } from '@kivostrell/node-kit/message-of';
import type { WarningEvent } from '../events.ts';
import { inWorkspace, logOf, type Message } from '../sessions/session-log.ts';
import {
  compactAt,
  estimateTokens,
  keptWords,
  minTokensToSummarize,
  splitForSummary,
  summaryMessage,
  summaryRequest,
  tokensOfImage,
  transcriptOf,
} from './compaction.ts';
import { openCallsOf } from './open-calls.ts';
import { omittedImages, withRecentImages } from './prompt-images.ts';

/** The storage for a conversation's messages. Both functions return them as they are stored. */
export interface Transcript {
  messages: Message[];
  /** Where the images are that the messages refer to. */
  imagesFolder: string;
  append(messages: Message[], isPartial?: boolean): Promise<Message[]>;
  replace(messages: Message[]): Promise<Message[]>;
  /** Keeps a piece of an answer that is still streaming, until the whole answer is appended. */
  appendStreamed?(text: string): void;
}

const streamSaveMs = 1_000;

export class Conversation {
  readonly #transcript: Transcript;
  readonly #maxTokens: number;
  readonly #warn: (warning: WarningEvent) => void;
  /** The provider's last input token count, and the number of messages it covered. */
  #counted = { tokens: 0, messages: 0 };
  /** The latest piece of the answer that is streaming. */
  #streamed = '';
  #streamTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(transcript: Transcript, maxTokens: number, warn: (warning: WarningEvent) => void) {
    this.#transcript = transcript;
    this.#maxTokens = maxTokens;
    this.#warn = warn;
  }

  get messages(): Message[] {
    return this.#transcript.messages;
  }

  /** The program may be killed before the answer is complete. */
  stream(text: string): void {
    this.#streamed += text;
    this.#streamTimer ??= setTimeout(() => this.#saveStreamed(), streamSaveMs).unref();
  }

  #saveStreamed(): void {
    this.#streamTimer = undefined;
    if (!this.#streamed.trim()) return;
    try {
      this.#transcript.appendStreamed?.(this.#streamed);
      this.#streamed = '';
    } catch (error) {
      console.warn('[kivoagent] a part of an answer was not saved:', messageOf(error));
    }
  }

  async add(message: Message, isPartial = false): Promise<void> {
    this.#streamed = '';
    const at = this.messages.push(message) - 1;
    const stored = await this.#save(this.#transcript.append([message], isPartial));
    if (stored) this.messages.splice(at, 1, ...stored);
  }

  /** What is sent to the model. */
  prompt(): Promise<Message[]> {
    return withRecentImages(this.messages, this.#transcript.imagesFolder);
  }

  /** Records the provider's token count for the current messages. */
  count(tokens: number): void {
    this.#counted = { tokens, messages: this.messages.length };
  }

  /** `instructionTokens` come on top of the messages. */
  isTooLong(instructionTokens: number): boolean {
    const { tokens, messages } = this.#counted;
    const unsentTokens = omittedImages(this.messages).size * tokensOfImage;
    const guessed = instructionTokens + estimateTokens(this.messages) - unsentTokens;
    const counted = tokens + estimateTokens(this.messages.slice(messages));
    // Some relays under-report tokens, so never go below half of our own estimate.
    const size = tokens ? Math.max(counted, guessed / 2) : guessed;
    return size > this.#maxTokens * compactAt;
  }

  /** Not while a call waits for the user, whose next message may be the answer. */
  isWorthSummarizing(): boolean {
    const isLong = estimateTokens(this.messages) > minTokensToSummarize;
    return isLong && openCallsOf(this.messages).length === 0;
  }

  /**
   * Replaces the older messages, or all, with a summary. A model that has refused them as too long takes
   * less than they are, whatever is known of it.
   */
  async compact(
    { keepsLatest = true, wereRefused = false },
    summarize: (request: string) => Promise<string>,
  ): Promise<void> {
    const maxTokens = wereRefused
      ? Math.min(this.#maxTokens, estimateTokens(this.messages))
      : this.#maxTokens;
    const { older, kept } = keepsLatest
      ? splitForSummary(this.messages, maxTokens)
      : { older: [...this.messages], kept: [] };
    if (older.length === 0) return;
    const notesOn = (transcript: string) => summarize(`${transcript}\n\n${summaryRequest}`);
    // The model has mostly just taken all of it. If not, the rest must fit even at one token per character.
    const shortened = () => transcriptOf(older, maxTokens / 8);
    const notes = (await notesOn(transcriptOf(older))) || (await notesOn(shortened()));
    const summary = notes || shortened();
    const words = keepsLatest ? keptWords(older, kept, maxTokens / 8) : [];
    const log = inWorkspace(logOf(this.#transcript.imagesFolder));
    await this.replace([...words, summaryMessage(summary, log), ...kept]);
  }

  async replace(messages: Message[]): Promise<void> {
    const stored = await this.#save(this.#transcript.replace(messages));
    this.messages.splice(0, this.messages.length, ...(stored ?? messages));
    this.#counted = { tokens: 0, messages: 0 };
  }

  /** A failed save (a full disk, for example) emits a warning and does not end the run. */
  #save(writing: Promise<Message[]>): Promise<Message[] | undefined> {
    return writing.catch((error) => {
      const detail = messageOf(error);
      const message = 'This conversation could not be saved.';
      this.#warn({ type: 'warning', category: 'session_save_failed', message, detail });
      return undefined;
    });
  }
}
