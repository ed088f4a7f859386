// Carries out one step of a simulation. A step that fails throws a `StepFailure`.
import { setTimeout as sleep } from 'node:timers/promises';
import { callSource } from '@kivostrell/desktop-runtime';
import { DEFAULT_SETTLE_OPTIONS } from '../../../contracts/debug/settle.ts';
import type {
  HitTest,
  SimulateStep,
  StepEvidence,
  StepResult,
  Target,
} from '../../../contracts/debug/simulate.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { rememberTypedPassword, SECRET_MARKER } from '../../logs/typed-passwords.ts';
import { clampInt, clampMs } from '../limits.ts';
import { waitUntilSettled } from '../page/readers.ts';
import type { InputDevice } from './input-device.ts';
import { describeKeyPress } from './keys.ts';
import { dragPath } from './scripted-input.ts';
import { invalidArgument, StepFailure } from './step-failure.ts';
import {
  insertText,
  type Measurement,
  matchesSource,
  measureSource,
  selectSource,
  setValueSource,
} from './targets.ts';
import { resolveUploadPaths } from './upload-paths.ts';

const MAX_TYPE_CHARS = 10_000;
const DEFAULT_WAIT_MS = 5_000;
/** How long a target may take to appear, be uncovered or be enabled after the step before. */
const TARGET_GRACE_MS = 500;
const POLL_MS = 50;
const SCROLL_ANIMATION_MS = 200;
const INSPECT_DOM = 'Verify the target with the dom or layout scope of inspect';

type Step<Type> = Extract<SimulateStep, { type: Type }>;

export class StepRunner {
  readonly evidence: StepEvidence = {};
  hitTest: HitTest | undefined;
  warning: StepResult['error'];
  readonly #appId: string;
  readonly #input: InputDevice;

  constructor(appId: string, input: InputDevice) {
    this.#appId = appId;
    this.#input = input;
  }

  async run(step: SimulateStep): Promise<void> {
    switch (step.type) {
      case 'click':
        return this.#click(step.target, step.button === 'right' ? 'right' : 'left', 1);
      case 'dblclick':
        return this.#click(step.target, 'left', 2);
      case 'hover':
        return this.#input.hover((await this.#reach(step.target)).point);
      case 'drag':
        return this.#drag(step);
      case 'scroll':
        return this.#scroll(step);
      case 'type':
        return this.#type(step);
      case 'keypress':
        if (typeof step.key !== 'string' || !step.key)
          throw invalidArgument('keypress requires a key', 'Provide a key such as "Enter"');
        return this.#input.pressKey(describeKeyPress(step.key, step.modifiers));
      case 'wait':
        return this.#wait(step);
      case 'assert':
        return this.#assert(step);
      case 'upload':
        return this.#upload(step);
      default:
        throw new StepFailure(
          'SIMULATE_UNKNOWN_STEP_TYPE',
          `Unknown step type: ${(step as SimulateStep).type}`,
          'Use one of: click, wait, scroll, type, keypress, hover, dblclick, assert, drag, upload',
        );
    }
  }

  async #click(target: Target, button: 'left' | 'right', clickCount: number): Promise<void> {
    const { point, isNative, ignoresClicks, hitTest } = await this.#reach(
      target,
      (found) => !found.ignoresClicks,
    );
    if (ignoresClicks)
      throw new StepFailure(
        'TARGET_DISABLED',
        `${hitTest.element} is disabled`,
        'First do what enables it, such as filling in the form',
      );
    await this.#input.perform({ path: [point], button, clickCount }, isNative);
  }

  async #drag(step: Step<'drag'>): Promise<void> {
    const { point: from, isNative } = await this.#reach(step.from);
    const { point: to } = await this.#find(step.to, false);
    await this.#input.perform(
      { path: dragPath(from, to), button: 'left', clickCount: 1 },
      isNative,
    );
  }

  async #scroll({ target, delta_x = 0, delta_y = 0 }: Step<'scroll'>): Promise<void> {
    if (![delta_x, delta_y].every(Number.isFinite))
      throw invalidArgument('scroll deltas must be finite numbers', 'Provide delta_y in pixels');
    const xy = await this.#input.run<Measurement['point']>(
      '({ x: innerWidth / 2, y: innerHeight / 2 })',
    );
    const { point } = await this.#find(target ?? { xy }, true);
    await this.#input.scroll(point, delta_x, delta_y);
    await sleep(SCROLL_ANIMATION_MS);
  }

  async #type({ target, value, delay_ms }: Step<'type'>): Promise<void> {
    if (typeof value !== 'string' || value.length > MAX_TYPE_CHARS) {
      throw invalidArgument(
        `type requires a value of at most ${MAX_TYPE_CHARS} characters`,
        'Provide the text as a string',
      );
    }
    const { isPassword, isVisible } = await this.#find(target, true);
    if (isPassword) rememberTypedPassword(this.#appId, value);
    this.evidence.typed = isPassword ? SECRET_MARKER : value.slice(0, 200);
    const input = this.#input;
    const method = isVisible && (await input.run<string>(selectSource(target)));
    const refusal = invalidArgument(
      'The target does not take this text',
      'Target a visible, editable field',
    );
    if (!method || method === 'read-only') throw refusal;
    if (method === 'value') {
      if (!(await input.run(setValueSource(target, value)))) throw refusal;
      return;
    }
    const delayMs = clampInt(delay_ms, 0, 0, 1_000);
    for (const text of delayMs > 0 && value ? [...value] : [value]) {
      const isInserted = method === 'text' && (await input.run(callSource(insertText, text)));
      if (!isInserted)
        for (const character of text) await input.pressKey(describeKeyPress(character));
      if (delayMs > 0) await sleep(delayMs);
    }
  }

  async #wait({ event, selector, timeout_ms }: Step<'wait'>): Promise<void> {
    const timeoutMs = clampMs(timeout_ms, DEFAULT_WAIT_MS);
    if (event === 'selector') {
      if (!selector)
        throw new StepFailure(
          'TARGET_NOT_FOUND',
          'wait(selector) requires a selector',
          'Provide a CSS selector in the wait step',
        );
      if (await this.#measureUntil({ selector }, false, () => true, timeoutMs)) return;
      throw new StepFailure(
        'TARGET_NOT_FOUND',
        `Nothing matched "${selector}" within ${timeoutMs} ms`,
        INSPECT_DOM,
      );
    }
    if (event !== 'dom_idle' && event !== 'network_idle')
      throw invalidArgument(
        `Unknown wait event: ${event}`,
        'Use one of: selector, network_idle, dom_idle',
      );
    const ignored = event === 'dom_idle' ? { idleNetworkMs: 0 } : { idleDomMs: 0 };
    const options = { ...DEFAULT_SETTLE_OPTIONS, ...ignored, overallTimeoutMs: timeoutMs };
    if (await this.#input.run(callSource(waitUntilSettled, options))) return;
    throw new StepFailure(
      'STEP_TIMEOUT',
      `No ${event} within ${timeoutMs} ms`,
      'Wait for a selector instead',
    );
  }

  async #assert({ kind, selector }: Step<'assert'>): Promise<void> {
    if (!selector)
      throw invalidArgument(
        'assert requires a selector',
        'Provide a CSS selector in the assert step',
      );
    if (kind !== 'visible' && kind !== 'enabled')
      throw invalidArgument(`Unknown assert kind: ${kind}`, 'Use visible or enabled');
    const holds = ({ isVisible, isEnabled }: Measurement) =>
      kind === 'visible' ? isVisible : isEnabled;
    const found = await this.#measureUntil({ selector }, false, holds);
    if (found && holds(found)) return;
    throw new StepFailure(
      'ASSERT_DOM_FAILED',
      `"${selector}" ${found ? `is not ${kind}` : 'matches nothing'}`,
      INSPECT_DOM,
    );
  }

  async #upload({ target, files }: Step<'upload'>): Promise<void> {
    const noFileInput = invalidArgument(
      'upload requires target.selector pointing at an <input type="file">',
      'Provide a selector for the file input',
    );
    if (!target?.selector) throw noFileInput;
    const paths = resolveUploadPaths(this.#appId, files);
    await this.#find(target, false);
    const expression = `${matchesSource(target)}[0].closest('input[type=file]')`;
    const { result } = await this.#input.send<{ result: { objectId?: string } }>(
      'Runtime.evaluate',
      { expression },
    );
    if (!result.objectId) throw noFileInput;
    await this.#input.send('DOM.setFileInputFiles', { objectId: result.objectId, files: paths });
  }

  /** Finds a target that the pointer must be able to hit. */
  async #reach(
    target: Target,
    isReady: (found: Measurement) => boolean = () => true,
  ): Promise<Measurement> {
    const found = await this.#find(target, true, (one) => !one.hitTest.occluded_by && isReady(one));
    const { element, occluded_by, pointer_events } = found.hitTest;
    if (target.xy || !occluded_by) return found;
    this.evidence.hit_test = found.hitTest;
    if (!found.isVisible)
      throw new StepFailure('TARGET_NOT_FOUND', `${element} is not visible`, INSPECT_DOM);
    if (pointer_events === 'none')
      throw new StepFailure(
        'POINTER_EVENTS_NONE',
        `${element} has pointer-events: none`,
        'Remove that style, or target a child',
      );
    throw new StepFailure(
      'HIT_TEST_OCCLUDED',
      `${element} is covered by ${occluded_by}`,
      'Close or move the covering element',
    );
  }

  async #find(
    target: Target | undefined,
    scrolls: boolean,
    isReady: (found: Measurement) => boolean = () => true,
  ): Promise<Measurement> {
    const { xy, selector, text } = target ?? {};
    if (!target || !(xy || selector || text))
      throw invalidArgument('The step requires a target', 'Provide a selector, a text or xy');
    if (xy && ![xy.x, xy.y].every(Number.isFinite))
      throw invalidArgument(
        'xy coordinates must be finite numbers',
        'Provide valid numeric x and y values',
      );
    const found = await this.#measureUntil(target, scrolls && !xy, xy ? () => true : isReady);
    if (!found)
      throw new StepFailure(
        'TARGET_NOT_FOUND',
        `Nothing matches ${JSON.stringify(target)}`,
        INSPECT_DOM,
      );
    this.hitTest = found.hitTest;
    if (found.matchCount > 1) {
      const msg = `${found.matchCount} elements match; the first was used`;
      this.warning = {
        errorCode: 'SELECTOR_AMBIGUOUS',
        severity: 'warn',
        msg,
        nextActions: ['Make the target more specific'],
      };
    }
    return { ...found, point: xy ?? found.point };
  }

  /** Returns the last measurement, whether it is ready or not. */
  async #measureUntil(
    target: Target,
    scrolls: boolean,
    isReady: (found: Measurement) => boolean,
    timeoutMs = TARGET_GRACE_MS,
  ): Promise<Measurement | null> {
    const deadline = performance.now() + timeoutMs;
    for (;;) {
      const found = await this.#input
        .run<Measurement | null>(measureSource(target, scrolls))
        .catch((error) => {
          if (/not a valid selector/.test(messageOf(error)))
            throw invalidArgument(
              `Invalid selector: ${target.selector}`,
              'Provide a valid CSS selector',
            );
          if (/navigated|context was destroyed/.test(messageOf(error))) return null;
          throw error;
        });
      if ((found && isReady(found)) || performance.now() >= deadline) return found;
      await sleep(POLL_MS);
    }
  }
}
