// What a test that uses an app like its user has found. `texts.ts` words it.

/** Defects of the app. `subject` is what the finding is about: a button's label, an error, a text. */
export type FindingKind =
  | 'hung'
  | 'thrown'
  | 'sql'
  | 'dead-button'
  | 'illegible'
  | 'scrolls-sideways'
  | 'reloads'
  | 'no-effect'
  | 'stale'
  | 'not-shown'
  | 'not-kept'
  | 'second-refused'
  | 'change-not-kept'
  | 'edit-without-effect'
  | 'delete-without-effect'
  | 'delete-not-kept'
  | 'wrong-deleted'
  | 'refuses-all'
  | 'overwritten'
  | 'setting-not-kept'
  | 'vanished'
  | 'never-shown'
  | 'never-read'
  | 'unset-member'
  | 'missing-value'
  | 'joined-numbers'
  | 'clock-stands'
  | 'nothing-drawn'
  | 'drawing-not-kept';

export interface Finding {
  kind: FindingKind;
  subject: string;
  /** What the test had done just before. */
  action?: string;
  /** Such as `app.js:12`. */
  place?: string;
  /** The app may be right: ask its author instead of failing it. */
  isDoubtful?: boolean;
}

/** What was tried and worked. Only `used`, `added`, `kept` and `drawn` prove the main action. */
export type Check = 'loaded' | 'used' | 'added' | 'kept' | 'changed' | 'deleted' | 'drawn';

export interface TestStep {
  action: string;
  text: string;
}

export interface SelfTestReport {
  findings: Finding[];
  checks: Check[];
  steps: TestStep[];
  /** Everything that the page has shown, for the checks that judge its words. */
  texts: string[];
  /** Nothing made up was typed, so a page that refuses its input reports a failure. */
  hadRealInput: boolean;
  durationMs: number;
}

export const provesMainAction = ({ checks }: Pick<SelfTestReport, 'checks'>) =>
  checks.some((check) => /^(?:used|added|kept|drawn)$/.test(check));
