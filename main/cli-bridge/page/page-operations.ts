// Reading a page and driving it, one operation at a time. Input is real if the page is in front.
import { setTimeout as sleep } from 'node:timers/promises';
import { callSource } from '@kivostrell/desktop-runtime';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import type { InteractionPoint, Point, ValueRead } from '../../../contracts/cli-bridge/runtime.ts';
import { whenLoaded } from '../../app-views/when-loaded.ts';
import { describeKeyPress } from '../../debug/simulate/keys.ts';
import { imitateKey, imitateMouse } from '../../debug/simulate/scripted-input.ts';
import { mustImitateInput } from '../../debug/simulate/user-typing.ts';
import { emulateFocus } from '../../page-debugger/emulate-focus.ts';
import { enqueueRuntimeEvidence, runtimeEval } from './evidence-queue.ts';
import {
  chooseValue,
  type FieldContent,
  findEditable,
  findPoint,
  type PointQuery,
  readContent,
  readFacts,
  readValue,
  readViewport,
  selectContent,
  writeContent,
} from './page-scripts.ts';

const SCRIPT_TIMEOUT_MS = 2_000;
const INPUT_TIMEOUT_MS = 10_000;
/** Time for the page to react. */
const CLICK_SETTLE_MS = 50;
const INPUT_SETTLE_MS = 80;

export type ElementFacts = ReturnType<typeof readFacts>;

export class PageOperations {
  readonly #page: Page;

  constructor(page: Page) {
    this.#page = page;
  }

  findPoint(query: PointQuery): Promise<InteractionPoint | null> {
    return this.#run('resolve point', callSource(findPoint, query));
  }

  async resolveInteractionPoint(target: Record<string, unknown>): Promise<InteractionPoint> {
    const { x, y, selector } = target;
    if (typeof x === 'number' && typeof y === 'number')
      return { x: Math.round(x), y: Math.round(y) };
    if (typeof selector !== 'string' || !selector) throw new Error('step requires selector or x/y');
    const point = await this.findPoint({ selector });
    if (!point) throw new Error('Element not found');
    return point;
  }

  readControlValue(selector: string): Promise<ValueRead> {
    return this.#run('read value', callSource(readValue, selector));
  }

  readElementRuntimeFacts(selector: string): Promise<ElementFacts> {
    return this.#run('read element', callSource(readFacts, selector));
  }

  readContent(selector: string): Promise<FieldContent | null> {
    return this.#run('read content', callSource(readContent, selector));
  }

  restoreContent(selector: string, content: FieldContent): Promise<void> {
    return this.#run('restore content', callSource(writeContent, selector, content));
  }

  findFirstEditableSelector(): Promise<string | null> {
    return this.#run<string | null>('find field', callSource(findEditable)).catch(() => null);
  }

  readViewport(): Promise<ReturnType<typeof readViewport>> {
    return this.#run('read viewport', callSource(readViewport));
  }

  async click(point: Point): Promise<void> {
    await this.#input('click', (device) => device.click(point));
    await sleep(CLICK_SETTLE_MS);
  }

  /** Clicks the point and types. With a selector, the text replaces that field's content. */
  async type(point: Point, selector: string | undefined, text: string): Promise<void> {
    const isChosen =
      selector && (await this.#run('choose value', callSource(chooseValue, selector, text)));
    if (!isChosen) await this.#typeText(point, selector, text);
    await sleep(INPUT_SETTLE_MS);
  }

  async scroll({ x, y }: Point, deltaX: number, deltaY: number): Promise<void> {
    // The wheel works without the focus too.
    await this.#input('scroll', () =>
      this.#page.sendInput({ type: 'wheel', x, y, deltaX, deltaY }),
    );
    await sleep(INPUT_SETTLE_MS);
  }

  sendKey(key: string): Promise<void> {
    return this.#input('key', (device) =>
      [...key].length === 1 ? device.insertText(key) : device.pressKey(key),
    );
  }

  #typeText(point: Point, selector: string | undefined, text: string): Promise<void> {
    return this.#input('type', async (device) => {
      await device.click(point);
      await sleep(CLICK_SETTLE_MS);
      if (selector) await this.#page.run(callSource(selectContent, selector));
      await device.insertText(text);
    });
  }

  #run<T>(label: string, script: string): Promise<T> {
    return runtimeEval(this.#page, script, label, SCRIPT_TIMEOUT_MS);
  }

  #input(label: string, send: (device: Device) => Promise<void>): Promise<void> {
    const page = this.#page;
    return enqueueRuntimeEvidence(page, label, INPUT_TIMEOUT_MS, async () => {
      const isImitated = await mustImitateInput(page);
      // The question takes a while on a busy machine, and a reload may have begun meanwhile.
      await whenLoaded(page);
      if (!isImitated) return page.withFocus(() => send(realDevice(page)));
      const endFocus = await emulateFocus(page);
      return send(imitatedDevice(page)).finally(endFocus);
    });
  }
}

interface Device {
  click(point: Point): Promise<void>;
  insertText(text: string): Promise<void>;
  pressKey(key: string): Promise<void>;
}

const realDevice = (page: Page): Device => ({
  click: ({ x, y }) => page.sendInput({ type: 'click', x, y }),
  insertText: (text) => page.insertText(text),
  pressKey: (key) => page.sendInput({ type: 'key', key }),
});

function imitatedDevice(page: Page): Device {
  const run = (script: string) => page.run<void>(script, { asUser: true });
  return {
    click: ({ x, y }) =>
      run(callSource(imitateMouse, { path: [{ x, y }], button: 'left', clickCount: 1 })),
    insertText: (text) => run(`document.execCommand('insertText', false, ${JSON.stringify(text)})`),
    pressKey: (key) => run(callSource(imitateKey, describeKeyPress(key))),
  };
}
