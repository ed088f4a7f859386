// Drives an app through named lists of steps. A failed step never ends its feature, but on the user's data
// nothing is entered after it.
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { callSource } from '@kivostrell/desktop-runtime';
import { z } from 'zod';
import { messageOf } from '../../contracts/message-of.ts';
import {
  DEFAULT_WAIT_MS,
  interactionBatch,
  MAX_FEATURES_PER_BATCH,
  MAX_WAIT_MS,
  PROBE_INTERACTION_BUDGET_MS,
  type ProbeFeatureResult,
  type ProbeInteractionStep,
  type ProbeRequest,
  type ProbeSnapshot,
  type ProbeSnapshotSpec,
  type ProbeStepResult,
} from '../../contracts/probe/provider.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { inTypingPause } from '../debug/simulate/user-typing.ts';
import { evaluate, interruptIfHung } from './evaluate.ts';
import { captureConsole, performStep } from './page-scripts.ts';
import { runQuery, runStorage } from './readers.ts';

const MAX_BUDGETED_FEATURES = 10;
/** For how long a feature waits for elements, since a page that has just been loaded may still be reading its data. */
const DRAWING_TIMEOUT_MS = 3000;

type Batch = z.output<typeof interactionBatch>;

export function parseBatch(request: ProbeRequest): Batch {
  const { data: batch, error } = interactionBatch.safeParse(request);
  if (!batch) throw new Error(`interaction-batch: ${z.prettifyError(error)}`);
  const { features } = batch;
  if (features.length === 0) throw new Error('interaction-batch: features required');
  if (features.length > MAX_FEATURES_PER_BATCH) {
    throw new Error(`interaction-batch: max ${MAX_FEATURES_PER_BATCH} features per batch`);
  }
  return batch;
}

export const onlyReads = ({ features }: Batch): boolean =>
  features.every(({ steps }) => steps.every(({ type }) => type === 'readText' || type === 'wait'));

export async function runInteractionBatch(
  entry: AppViewEntry,
  request: ProbeRequest,
): Promise<ProbeFeatureResult[]> {
  const batch = parseBatch(request);
  const { features, snapshotAfter: spec, snapshotEachFeature, isolationMode } = batch;
  const isOnUserData = isolationMode === 'persistent';
  const drainConsole = spec?.consoleErrors ? await beginConsoleCapture(entry) : undefined;
  const deadline =
    performance.now() +
    PROBE_INTERACTION_BUDGET_MS * Math.min(features.length, MAX_BUDGETED_FEATURES);
  const results: ProbeFeatureResult[] = [];
  for (const { name, steps } of features) {
    if (performance.now() > deadline) {
      results.push({ name, steps: [{ success: false, error: 'Batch hard-cap exceeded' }] });
      break;
    }
    const result: ProbeFeatureResult = { name, steps: await runSteps(entry, steps, isOnUserData) };
    if (spec && snapshotEachFeature) result.snapshot = await takeSnapshot(entry, spec);
    results.push(result);
  }
  const last = results.at(-1);
  if (spec && last) {
    last.snapshot ??= await takeSnapshot(entry, spec);
    if (drainConsole) last.snapshot.errors = await drainConsole();
  }
  return results;
}

async function runSteps(
  entry: AppViewEntry,
  steps: ProbeInteractionStep[],
  isOnUserData: boolean,
): Promise<ProbeStepResult[]> {
  const deadline = performance.now() + PROBE_INTERACTION_BUDGET_MS;
  const drawnBy = performance.now() + DRAWING_TIMEOUT_MS;
  const results: ProbeStepResult[] = [];
  for (const step of steps) {
    if (performance.now() > deadline)
      return [...results, { success: false, error: 'Feature budget exceeded' }];
    // Without the click that opens an old entry, the rest would add a second one.
    const isHeld = isOnUserData && entersData(step) && results.some(({ success }) => !success);
    results.push(isHeld ? heldBack : await runStep(entry, step, drawnBy));
  }
  return results;
}

const elementNotFound = 'Element not found';
const entersData = ({ type }: ProbeInteractionStep) => type === 'click' || type === 'input';
const heldBack = { success: false, error: 'Not done, because an earlier step has failed' };

async function runStep(
  entry: AppViewEntry,
  step: ProbeInteractionStep,
  drawnBy: number,
): Promise<ProbeStepResult> {
  if (step.type === 'wait') {
    const ms = Math.max(0, Math.min(step.ms ?? DEFAULT_WAIT_MS, MAX_WAIT_MS));
    await sleep(ms);
    return { success: true, value: String(ms) };
  }
  if (step.type !== 'scroll' && !step.selector?.trim()) {
    return { success: false, error: `${step.type} step missing selector` };
  }
  try {
    const perform = () =>
      evaluate<ProbeStepResult | undefined>(entry, callSource(performStep, step));
    const tryOnce = () =>
      step.type === 'readText' ? perform() : inTypingPause(entry.page, perform);
    let result = await tryOnce();
    while (result?.error === elementNotFound && performance.now() < drawnBy) {
      await sleep(100);
      result = await tryOnce();
    }
    return result ?? { success: false, error: 'No result' };
  } catch (error) {
    await interruptIfHung(entry);
    return { success: false, error: messageOf(error) };
  }
}

async function takeSnapshot(
  entry: AppViewEntry,
  { querySelectors, storage }: ProbeSnapshotSpec,
): Promise<ProbeSnapshot> {
  const snapshot: ProbeSnapshot = {};
  if (querySelectors?.length) snapshot.query = await runQuery(entry, querySelectors, true);
  if (storage) snapshot.storage = await runStorage(entry);
  return snapshot;
}

/** Returns the function that ends the capture, or undefined if the page refused it. */
function beginConsoleCapture(entry: AppViewEntry) {
  const name = `__probe_console_${Date.now()}_${randomUUID().slice(0, 6)}`;
  const drain = () =>
    evaluate<NonNullable<ProbeSnapshot['errors']>>(entry, `${name}()`).catch(() => []);
  return evaluate(entry, callSource(captureConsole, name)).then(
    () => drain,
    () => undefined,
  );
}
