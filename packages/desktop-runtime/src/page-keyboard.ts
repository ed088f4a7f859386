import type { StrayKey } from './compositor/commands.ts';
import type { Compositor } from './compositor/compositor.ts';
import type { ReturnRule } from './compositor/watch-keys.ts';
import type { PageFrame } from './messages/frames.ts';
import { TYPED_LOCATION } from './synthetic-input.ts';
import { waitForAnswer } from './timeout.ts';

interface KeyboardPage {
  readonly id: number;
  readonly frameSet: ReadonlySet<PageFrame>;
  /** The user works in another window. */
  isFocusElsewhere(): boolean;
  /** Settles once no dialog of the page is open. */
  awaitDialogs(): Promise<void>;
  takeKeyboard(): Promise<unknown>;
  send(method: string, params: object): Promise<unknown>;
}

/** A page at work, or on a busy machine, answers late. What it has yet to return would be lost otherwise. */
const RETURN_MS = 10_000;

/** As in `UserState`. */
export type ContinueTyping = (text: string) => Promise<boolean | undefined>;

/**
 * Gives a page the keyboard, after what the user has pressed for it before. All that has to wait does so in
 * one place, the window: while keys wait there, the page returns those that reach it directly, since they
 * were pressed later.
 */
export class PageKeyboard {
  readonly #page: KeyboardPage;
  compositor: Compositor | undefined;
  #last = Promise.resolve();
  #isDue = false;
  #holdCount = 0;
  /** Resolve the requests that frames have yet to answer, in this order. */
  #requests = new WeakMap<PageFrame, (() => void)[]>();

  constructor(page: KeyboardPage) {
    this.#page = page;
  }

  /** Takes the keyboard from the page until `release`. False if the page doesn't have it. */
  async hold(): Promise<boolean> {
    // In the other window, the page would take the keyboard from the user later.
    if (this.#page.isFocusElsewhere()) return false;
    this.#holdCount++;
    const isHeld = await this.compositor?.runAndWait({ do: 'hold-keys', id: this.#page.id });
    if (!isHeld) this.#holdCount--;
    return isHeld === true;
  }

  /** Gets the keys that the page's frames have yet to return. */
  async takeBack(): Promise<void> {
    await this.#ask([...this.#page.frameSet], 'end-return');
  }

  /**
   * `continueTyping` finds the field for the text. Keys that come once the hold has ended must not overtake
   * it: the window may tell of them first.
   */
  release(continueTyping?: ContinueTyping): Promise<void> {
    const count = this.#holdCount;
    return this.#enqueue(async () => {
      // The page is about to be replaced once more.
      if (count !== this.#holdCount) return;
      await this.compositor?.runAndWait({ do: 'end-hold', id: this.#page.id });
      await this.#give(continueTyping);
    });
  }

  /** Settles once the page's frames have no keys to return. Those of a frame that goes would be lost. */
  async settle(): Promise<void> {
    for (let last: unknown; last !== this.#last; ) {
      last = this.#last;
      await waitForAnswer(this.#last, RETURN_MS);
    }
  }

  give(): Promise<void> {
    if (this.#isDue) return this.#last;
    this.#isDue = true;
    return this.#enqueue(() => {
      this.#isDue = false;
      return this.#give();
    });
  }

  #enqueue(step: () => Promise<void>): Promise<void> {
    this.#last = this.#last.then(step).catch(() => {});
    return this.#last;
  }

  async #give(continueTyping: ContinueTyping = async () => false): Promise<void> {
    // With a dialog open, the page would lose them.
    await this.#page.awaitDialogs();
    const frames = [...this.#page.frameSet];
    await this.#ask(frames, 'return-keys');
    try {
      const keys = await this.#takeKeys();
      const end = keys.findIndex((key) => !isCharacter(key));
      const start = keys.slice(0, end < 0 ? undefined : end);
      const text = start.map(({ key }) => key).join('');
      const isTaken = await continueTyping(text).catch(() => false);
      await this.#type(keys.slice(isTaken ? text.length : 0));
    } finally {
      await this.#ask(frames, 'end-return');
    }
  }

  /** A page that is busy, or opens a dialog, answers later. */
  #ask(frames: PageFrame[], request: ReturnRule): Promise<unknown> {
    const answers = frames.map((frame) => {
      const { promise, resolve } = Promise.withResolvers<void>();
      this.#requests.set(frame, [...(this.#requests.get(frame) ?? []), resolve]);
      const offGone = frame.onGone(resolve);
      frame.notify(request);
      return promise.then(offGone);
    });
    return waitForAnswer(Promise.all(answers), request === 'end-return' ? RETURN_MS : undefined);
  }

  /** What waits in the window, unless the user has gone elsewhere. */
  async #takeKeys(): Promise<StrayKey[]> {
    const { id } = this.#page;
    const count = await this.compositor?.runAndWait<number | undefined>({ do: 'count-keys', id });
    // Without any keys, the page would show a second cursor.
    if (count === undefined || (count === 0 && this.#page.isFocusElsewhere())) return [];
    await waitForAnswer(this.#page.takeKeyboard());
    return (await this.compositor?.runAndWait<StrayKey[]>({ do: 'take-keys', id })) ?? [];
  }

  /** The frame's answer to a request. */
  async handleReturned(frame: PageFrame, keys: StrayKey[]): Promise<void> {
    const { id } = this.#page;
    if (keys.length > 0) {
      await this.compositor?.runAndWait({ do: 'return-keys', id, keys });
      void this.give();
    }
    this.#requests.get(frame)?.shift()?.();
  }

  /** Settles once the page has them. */
  async #type(keys: StrayKey[]): Promise<void> {
    const typed = keys.flatMap((pressed) => {
      const { key, code, keyCode: windowsVirtualKeyCode } = pressed;
      const text = isCharacter(pressed) ? key : key === 'Enter' ? '\r' : undefined;
      const modifiers = modifiersOf(pressed);
      const common = { key, code, windowsVirtualKeyCode, modifiers, location: TYPED_LOCATION };
      return [
        this.#page.send('Input.dispatchKeyEvent', { type: 'keyDown', text, ...common }),
        this.#page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...common }),
      ];
    });
    await Promise.allSettled(typed);
  }
}

const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: StrayKey) =>
  Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);

/** Text, and no shortcut. */
const isCharacter = ({ key, altKey, ctrlKey, metaKey }: StrayKey) =>
  key.length === 1 && !altKey && !ctrlKey && !metaKey;
