// Sends a simulation's input. In hidden pages, and while the user types elsewhere, it is imitated.
import { callSource, TYPED_LOCATION } from '@kivostrell/desktop-runtime';
import type { Point } from '../../../contracts/debug/simulate.ts';
import { type LivePage, PageTimeout, within } from '../page/live-page.ts';
import type { KeyPress } from './keys.ts';
import { imitateKey, imitateMouse, type MouseGesture } from './scripted-input.ts';
import { mustImitateInput } from './user-typing.ts';

export class InputDevice {
  readonly #live: LivePage;
  readonly #deadline: number;

  /** Nothing is sent after the deadline, and everything then rejects with a `PageTimeout`. */
  constructor(live: LivePage, deadline: number) {
    this.#live = live;
    this.#deadline = deadline;
  }

  get remainingMs(): number {
    return this.#deadline - performance.now();
  }

  run<T>(script: string): Promise<T> {
    return this.limit(() => this.#live.entry.page.run<T>(script, { asUser: true }));
  }

  send<T>(method: string, params: object): Promise<T> {
    return this.limit(() => this.#live.session.send<T>(method, params));
  }

  async hover(point: Point): Promise<void> {
    await this.#sendMouse('mouseMoved', point);
  }

  async scroll(point: Point, deltaX: number, deltaY: number): Promise<void> {
    await this.#sendMouse('mouseWheel', point, { deltaX, deltaY });
  }

  async perform(gesture: MouseGesture, mustImitate: boolean): Promise<void> {
    if (mustImitate || (await mustImitateInput(this.#live.entry.page)))
      return this.run(callSource(imitateMouse, gesture));
    const { path, button, clickCount } = gesture;
    const [start, ...moves] = path as [Point, ...Point[]];
    await this.#withFocus(async () => {
      await this.hover(start);
      for (let count = 1; count <= clickCount; count++) {
        await this.#sendMouse('mousePressed', start, { button, clickCount: count });
        for (const point of moves)
          await this.#sendMouse('mouseMoved', point, { button, buttons: 1 });
        await this.#sendMouse('mouseReleased', moves.at(-1) ?? start, {
          button,
          clickCount: count,
        });
      }
    });
  }

  async pressKey(press: KeyPress): Promise<void> {
    // A real Tab could leave the page, and a real shortcut would reach the window's menu.
    const mustImitate = press.key === 'Tab' || (press.modifiers !== 0 && !press.text);
    if (mustImitate || (await mustImitateInput(this.#live.entry.page)))
      return this.run(callSource(imitateKey, press));
    await this.#withFocus(async () => {
      const typed = { ...press, location: TYPED_LOCATION };
      const type = press.text ? 'keyDown' : 'rawKeyDown';
      await this.send('Input.dispatchKeyEvent', { ...typed, type });
      await this.send('Input.dispatchKeyEvent', { ...typed, type: 'keyUp' });
    });
  }

  #sendMouse(type: string, { x, y }: Point, details: object = {}): Promise<unknown> {
    return this.send('Input.dispatchMouseEvent', { type, x, y, ...details });
  }

  #withFocus(sendInput: () => Promise<void>): Promise<void> {
    return this.limit(() => this.#live.entry.page.withFocus(sendInput));
  }

  limit<T>(start: () => Promise<T>): Promise<T> {
    const { remainingMs } = this;
    return remainingMs > 0
      ? within(remainingMs, start())
      : Promise.reject(new PageTimeout('Global timeout exceeded'));
  }
}
