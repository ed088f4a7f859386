// What the main process's app probe takes and returns. Requests come from a model, so they are parsed.
import { z } from 'zod';
import type { JourneyResult } from '../journeys/result.ts';

export const MAX_FEATURES_PER_BATCH = 20;
export const MAX_SELECTORS = 20;
/** For the steps of one feature. */
export const PROBE_INTERACTION_BUDGET_MS = 15_000;
export const DEFAULT_WAIT_MS = 500;
export const MAX_WAIT_MS = 5_000;

const offset = z.coerce.number().catch(0).nullish();

const step = z.object({
  type: z.string(),
  selector: z.string().nullish(),
  value: z.coerce.string().nullish(),
  ms: z.number().nullish(),
  deltaX: offset,
  deltaY: offset,
  delta_x: offset,
  delta_y: offset,
});

const snapshotSpec = z.object({
  querySelectors: z.array(z.string()).optional(),
  storage: z.boolean().optional(),
  consoleErrors: z.boolean().optional(),
});

export const interactionBatch = z.object({
  features: z.array(z.object({ name: z.string().default(''), steps: z.array(step) })).default([]),
  /** A transient batch runs in a copy of the app, and changes nothing in the app itself. */
  isolationMode: z.enum(['transient', 'persistent']).catch('transient'),
  /** Goes with the last feature's result. */
  snapshotAfter: snapshotSpec.nullish(),
  /** Also gives the other features a snapshot. Console errors are still reported once, at the end. */
  snapshotEachFeature: z.boolean().optional(),
});

export type ProbeInteractionStep = z.output<typeof step>;
export type ProbeSnapshotSpec = z.output<typeof snapshotSpec>;
export type ProbeRequest = { action: string } & Record<string, unknown>;

export interface ProbeStepResult {
  success: boolean;
  value?: string;
  error?: string;
  /** The window's position after a scroll. */
  scrollX?: number;
  scrollY?: number;
  maxScrollY?: number;
}

export interface ProbeQueryResult {
  selector: string;
  found: boolean;
  text?: string;
  html?: string;
}

export interface ProbeStorage {
  localStorage: Record<string, string>;
  /** Row counts by table. */
  sqliteRows: Record<string, number>;
}

export interface ProbeSnapshot {
  query?: ProbeQueryResult[];
  storage?: ProbeStorage;
  errors?: { level: 'error' | 'warn'; message: string }[];
}

export interface ProbeFeatureResult {
  name: string;
  steps: ProbeStepResult[];
  snapshot?: ProbeSnapshot;
}

export type ProbeResult =
  | { action: 'interaction-batch'; features: ProbeFeatureResult[] }
  | { action: 'query'; results: ProbeQueryResult[] }
  | { action: 'script'; value: string }
  | ({ action: 'storage' } & ProbeStorage)
  | { action: 'screenshot'; base64Png: string }
  | { action: 'journeys'; results: JourneyResult[] };
