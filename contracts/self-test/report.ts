// What a test that uses an app has found. `verdict.ts` judges it, `texts.ts` words it.
import type { JourneyResult } from '../journeys/result.ts';

/** Opening a copy loads the app, and using it can mean following it through some work. */
export const TEST_TIMEOUT_MS = 120_000;

/** Wrong in every app, whatever it is for. */
export const DEFECTS = [
  'hung',
  'thrown',
  'sql',
  'missing-column',
  'dead-button',
  'reloads',
  'covered',
] as const;
export type Defect = (typeof DEFECTS)[number];

/** Seldom meant, but only the app's author can tell. */
export type Oddity = 'missing-value' | 'scrolls-sideways' | 'untried';

export interface Finding {
  kind: Defect | Oddity;
  /** What it is about: a button's label, an error, a text. */
  subject: string;
  /** What the test had done just before, and what the page then showed. */
  step?: TestStep | undefined;
  /** Such as `app.js:12`. */
  place?: string | undefined;
  /** The test itself may have caused it: ask the author even about a defect. */
  isDoubtful?: boolean;
}

export interface TestStep {
  action: string;
  text: string;
}

/** How the app's own journeys went, in an empty copy. */
export interface PlayedJourneys {
  journeys: JourneyResult[];
  /** Why they could not be played; an empty text if the app has none. */
  journeysError?: string | undefined;
}

/** What came of using all controls once, in a copy with the user's data. */
export interface WalkReport {
  findings: Finding[];
  steps: TestStep[];
  /** The address in the user's request was typed, so a page that refuses it reports a failure. */
  hasTypedAddress: boolean;
  durationMs: number;
}

export type SelfTestReport = WalkReport & PlayedJourneys;
