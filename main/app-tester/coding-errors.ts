// Which of the errors that a page threw or met are mistakes in its code. Apps catch what fails and
// show it as a sentence, and some errors are provoked on purpose.
import globals from 'globals';
import { HELD_BACK } from '../../contracts/review/trial-errors.ts';
import type { Finding, TestStep } from '../../contracts/self-test/report.ts';
import type { ThrownError } from '../page-debugger/thrown-errors.ts';
import type { OwnSources } from './own-sources.ts';
import type { TestedPage } from './tested-page.ts';

/** Nothing but a wrong name or order in the code causes these. */
const surely = /is not defined$|before initialization|Assignment to constant|is not a constructor/;
/** These can also be the quiet way to a default, as in `try { return JSON.parse(saved).items }`. */
const likely =
  /is not a function|is not iterable|Cannot (?:read|set) properties of|Cannot use 'in' operator/;
/** Apps try out what only some browsers have, such as `BarcodeDetector`. */
const isMissingFeature = (error: ThrownError) =>
  error.isCaught &&
  (/^ReferenceError: (\w+) is not defined$/.exec(error.message)?.[1] ?? '') in globals.browser;
/** These can be expected: a value or column that exists already, or a busy or interrupted database. */
const expected =
  /^(?:UNIQUE|CHECK|FOREIGN KEY) constraint failed|^duplicate column name|already exists$|^database(?: table)? is locked|^SQL statement timed out|^The database process ended/;

export function findCodingErrors(
  page: TestedPage,
  sources: OwnSources,
  steps: TestStep[],
): Finding[] {
  const found = new Map<string, Finding>();
  const words = [...steps.map(({ text }) => text), ...page.consoleErrors].join('\n');
  for (const error of page.thrown.errors) {
    const subject = error.message;
    const core = subject.replace(/^(?:Uncaught )?\w*Error: /, '');
    const isSeen = !error.isCaught || words.includes(core.slice(0, 60));
    if (isMissingFeature(error)) continue;
    const isMistake = surely.test(subject) || (likely.test(subject) && isSeen && !page.wasHeldBack);
    if (isMistake && !found.has(subject)) {
      found.set(subject, { kind: 'thrown', subject, place: sources.placeOf(error) });
    }
  }
  for (const { action, error, payload } of page.calls) {
    const isFromDatabase = /^db\.(?:exec|query)$/.test(action) && !/capability/i.test(error ?? '');
    if (!error || !isFromDatabase || expected.test(error) || found.has(error)) continue;
    if (error === HELD_BACK) continue;
    const { sql = '' } = payload as { sql?: string };
    const [, table] = /no such table: (\S+)/i.exec(error) ?? [];
    // Some apps create a table only when they miss it.
    const isCreated = page.calls.some(
      (call) => table && !call.error && createsTable(call.payload, table),
    );
    if (isCreated) continue;
    const place = sources.find(...[80, 50, 30, 18].map((length) => sql.trim().slice(0, length)));
    found.set(error, { kind: 'sql', subject: error, place });
  }
  return [...found.values()].slice(0, 5);
}

function createsTable(payload: unknown, table: string): boolean {
  const { sql = '' } = (payload ?? {}) as { sql?: string };
  return /create\s+table/i.test(sql) && sql.toLowerCase().includes(table.toLowerCase());
}
