import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { RE2JS } from 're2js';
import {
  cappedWaitMs,
  finiteOr,
  type RawStep,
  requestedWaitMs,
} from '../../../contracts/cli-bridge/interaction-budget.ts';
import type {
  InteractionPoint,
  InteractionStep,
  RuntimeSnapshot,
  StepResult,
  WaitCondition,
} from '../../../contracts/cli-bridge/runtime.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { ownValue } from '../../../contracts/records.ts';
import { inTypingPause } from '../../debug/simulate/user-typing.ts';
import { clamp, optionalText } from '../http.ts';
import type { ElementFacts, PageOperations } from './page-operations.ts';
import type { FieldContent } from './page-scripts.ts';
import { captureRuntimeScreenshot } from './screenshot.ts';

export interface StepContext {
  page: Page;
  operations: PageOperations;
  signal: AbortSignal;
  takeSnapshot(): Promise<RuntimeSnapshot>;
  /** Collects what the fields held before they were typed into, if they are to be restored. */
  oldContents: { selector: string; content: FieldContent }[] | undefined;
}

type StepRunner = (step: RawStep, context: StepContext) => Promise<object>;

const besideUser =
  (run: StepRunner): StepRunner =>
  (step, context) =>
    inTypingPause(context.page, () => run(step, context));

const runners: Record<InteractionStep['type'], StepRunner> = {
  wait,
  click: besideUser(click),
  clickText: besideUser(click),
  input: besideUser(input),
  scroll: besideUser(scroll),
  key: besideUser(pressKey),
  waitFor,
  readText: readElement,
  readValue: readElement,
  screenshot: async (_, { page }) => ({ screenshot: await captureRuntimeScreenshot(page) }),
  snapshot: async (_, { takeSnapshot }) => ({ snapshot: await takeSnapshot() }),
};

/** Never throws. */
export async function runStep(step: RawStep, context: StepContext): Promise<StepResult> {
  const type = optionalText(step.type) ?? '';
  try {
    const run = ownValue<StepRunner>(runners, type);
    if (!run) throw new Error('unknown step type');
    return { ok: true, type, ...(await run(step, context)) };
  } catch (error) {
    return { ok: false, type, selector: optionalText(step.selector), error: messageOf(error) };
  }
}

async function wait(step: RawStep, { signal }: StepContext) {
  const [requestedMs, ms, startedAt] = [requestedWaitMs(step), cappedWaitMs(step), Date.now()];
  await sleep(ms, undefined, { signal });
  return { requestedMs, ms, elapsedMs: Date.now() - startedAt, capped: ms !== requestedMs };
}

async function click(step: RawStep, { operations }: StepContext) {
  const point = await findClickPoint(step, operations);
  if (!point && step.optional === true) return { skipped: true, reason: 'no matching control' };
  if (!point) {
    const isByText = step.type === 'clickText';
    throw new Error(isByText ? 'Unable to resolve text interaction point' : 'Element not found');
  }
  refuseObstructed('click', point);
  await operations.click(point);
  return point;
}

function findClickPoint(step: RawStep, operations: PageOperations) {
  if (step.type === 'clickText') {
    const [textIncludes, textMatches] = [step.textIncludes, step.textMatches].map(optionalText);
    return operations.findPoint({ textIncludes, textMatches });
  }
  const selector = step.x === undefined && optionalText(step.selector);
  return selector ? operations.findPoint({ selector }) : operations.resolveInteractionPoint(step);
}

function refuseObstructed(action: string, { selector, targetHit, topSelector }: InteractionPoint) {
  if (targetHit !== false) return;
  throw new Error(
    `${action} target is obstructed: selector=${selector} top=${topSelector ?? 'unknown'}`,
  );
}

async function input(step: RawStep, { operations, oldContents }: StepContext) {
  const selector = optionalText(step.selector);
  const text = String(step.text ?? step.value ?? '');
  const readValue = async () => (selector ? operations.readControlValue(selector) : null);
  const before = await readValue();
  const point = await operations.resolveInteractionPoint(step);
  refuseObstructed('input', point);
  const content = oldContents && selector ? await operations.readContent(selector) : null;
  if (selector && content) oldContents?.push({ selector, content });
  await operations.type(point, selector, text);
  const restored = oldContents ? 'after_steps' : false;
  return { selector, textLength: text.length, point, before, after: await readValue(), restored };
}

async function scroll(step: RawStep, { operations }: StepContext) {
  const hasTarget = step.selector !== undefined || (step.x !== undefined && step.y !== undefined);
  const { width, height } = await operations.readViewport();
  const point = await operations.resolveInteractionPoint(
    hasTarget ? step : { x: width / 2, y: height / 2 },
  );
  const deltaX = finiteOr(step.deltaX, 0);
  const deltaY = finiteOr(step.deltaY ?? step.delta_y, 600);
  await operations.scroll(point, deltaX, deltaY);
  const viewport = await operations.readViewport().catch(() => undefined);
  return { point, deltaX, deltaY, position: viewport?.position ?? null };
}

async function pressKey(step: RawStep, { operations }: StepContext) {
  const key = optionalText(step.key);
  if (!key) throw new Error('key step requires key');
  await operations.sendKey(key);
  return { key };
}

async function readElement(step: RawStep, { operations }: StepContext) {
  const selector = optionalText(step.selector);
  if (!selector) throw new Error(`${step.type} step requires selector`);
  return { selector, ...(await operations.readElementRuntimeFacts(selector)) };
}

async function waitFor(step: RawStep, { operations, signal }: StepContext) {
  const selector = optionalText(step.selector) ?? 'body';
  const maxMs = cappedWaitMs(step);
  const intervalMs = clamp(finiteOr(step.intervalMs, 500), 100, 5_000);
  const condition: WaitCondition = {
    textIncludes: optionalText(step.textIncludes),
    textMatches: optionalText(step.textMatches),
    textExcludes: optionalText(step.textExcludes),
    valueIncludes: optionalText(step.valueIncludes),
    valueMatches: optionalText(step.valueMatches),
  };
  const startedAt = performance.now();
  for (;;) {
    const last = await operations.readElementRuntimeFacts(selector);
    const matched = holds(condition, last);
    const elapsedMs = Math.round(performance.now() - startedAt);
    const result = { selector, matched, elapsedMs, maxMs, intervalMs, condition, last };
    if (matched) return result;
    if (elapsedMs >= maxMs) return { ...result, ok: false, error: 'waitFor timed out' };
    await sleep(Math.min(intervalMs, maxMs - elapsedMs), undefined, { signal });
  }
}

function holds(condition: WaitCondition, facts: ElementFacts): boolean {
  if (facts.ok === false) return false;
  const { textIncludes = '', textExcludes, valueIncludes = '' } = condition;
  const value = facts.value ?? '';
  return (
    facts.text.includes(textIncludes) &&
    !(textExcludes && facts.text.includes(textExcludes)) &&
    matches(facts.text, condition.textMatches) &&
    value.includes(valueIncludes) &&
    matches(value, condition.valueMatches)
  );
}

/** In linear time, since a model's pattern meets an app's text in the main process. */
function matches(text: string, pattern = ''): boolean {
  try {
    const compiled = RE2JS.compile(RE2JS.translateRegExp(pattern), RE2JS.CASE_INSENSITIVE);
    return compiled.matcher(text).find();
  } catch {
    return text.includes(pattern);
  }
}
