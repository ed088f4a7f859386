// Uses an app as its user would: enters something, changes and deletes it, loads the page anew, and
// presses what is left. Run it on a trial copy, because nothing is spared.
import type { SelfTestReport } from '../../contracts/self-test/report.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import type { RuntimePage } from '../app-views/runtime-page.ts';
import { changeEntries } from './change-entries.ts';
import { ENTRY, findForm, says } from './choose-controls.ts';
import { findCodingErrors } from './coding-errors.ts';
import { type Entry, enter } from './enter.ts';
import { findDeadButtons, findIllegibleTexts, findOverflow } from './inspect-page.ts';
import { draw, tryButton } from './main-action.ts';
import { OwnSources } from './own-sources.ts';
import type { Control } from './page-kit.ts';
import { contains, TestRun } from './test-run.ts';
import { PageHangs, TestedPage } from './tested-page.ts';

export interface TestOptions {
  /** What the user asked for; may hold an address to try. */
  goal?: string | undefined;
  signal?: AbortSignal | undefined;
}

const MAX_STEPS_TO_FORM = 5;
const EXPLORE_MS = 1_500;
const MAX_EXPLORED = 12;
const EXPLORE_REST_MS = 400;
/** Of buttons with the same label. */
const MAX_PRESSES = 3;

export async function testApp(
  runtime: RuntimePage,
  { goal = '', signal }: TestOptions = {},
): Promise<SelfTestReport> {
  const startedAt = performance.now();
  const page = new TestedPage(runtime, signal);
  const sources = new OwnSources(resolveServedFolder(runtime.appId));
  const run = new TestRun(page, sources, goal);
  try {
    await page.start();
    await page.load();
    run.checks.add('loaded');
    run.note('load the page', await page.look());
    await inspect(run);
    await operate(run);
    await run.loadAnew();
    await explore(run);
  } catch (error) {
    if (!(error instanceof PageHangs)) throw error;
    run.find('hung', run.steps.at(-1)?.action ?? '');
  } finally {
    await page.stop();
  }
  // It may have failed for the want of its data.
  if (page.lacksData) for (const finding of run.findings) finding.isDoubtful = true;
  run.findings.unshift(...findCodingErrors(page, sources, run.steps));
  return run.toReport(startedAt);
}

async function inspect(run: TestRun): Promise<void> {
  const found = [
    ...(await findDeadButtons(run.page)),
    ...(await findIllegibleTexts(run.page)),
    ...(await findOverflow(run.page)),
  ];
  for (const finding of found) {
    const isKnown = run.findings.some(({ subject }) => subject === finding.subject);
    if (!isKnown) run.findings.push({ place: run.sources.find(finding.subject), ...finding });
  }
}

/** Looks for a form, if need be behind a start screen, a button "New" or a day of a calendar. */
async function operate(run: TestRun): Promise<void> {
  const { page, way } = run;
  const tried = new Set<string>();
  let first: Control | undefined;
  for (let step = 0; step <= MAX_STEPS_TO_FORM; step++) {
    const form = findForm(await page.do('controls'), run.url !== '');
    const entry = form && (await enter(run, form, ENTRY));
    if (entry) return followEntry(run, entry);
    if (step === 0 && (await draw(run))) return;
    const next = await chooseNext(run, tried);
    if (!next) break;
    first ??= next;
    tried.add(next.label);
    if (await tryButton(run, next)) way.push(next.label);
    if (run.findings.some(({ kind }) => kind === 'stale')) return;
  }
  if (first && !run.checks.has('used')) run.find('no-effect', first.label, first);
}

async function chooseNext(run: TestRun, tried: Set<string>): Promise<Control | undefined> {
  const buttons = (await run.listButtons()).filter(({ label }) => !tried.has(label));
  const isWanted = (['open', 'begin', 'action'] as const).map(
    (kind) => (one: Control) => says(kind, one),
  );
  return isWanted.map((test) => buttons.find(test)).find(Boolean) ?? buttons[0];
}

async function followEntry(run: TestRun, entry: Entry): Promise<void> {
  const { name, isShown, isStored, isTaken, isNumeric, field, sentBy } = entry;
  if (!entry.hasEffect) return;
  const place = run.sources.placeOfControl(sentBy ?? field);
  const isSwallowed = isTaken && !isShown && !entry.wasThere && !entry.hasWritten && !isNumeric;
  if (isSwallowed && run.keepsEntries && sentBy && says('store', sentBy)) {
    run.findings.push({ kind: 'not-kept', subject: name, place });
    return;
  }
  // Without a button the app saves as one types.
  const isEntry = isTaken || (!sentBy && !isNumeric);
  if (!isEntry || !(isShown || isStored)) return;
  if (isTaken) run.checks.add('added');
  const isKept = await run.expectToLast(isStored, {
    finding: { kind: 'not-kept', subject: name, place },
    async holds() {
      if (!(await run.shows(name)) && !(await run.shows('Renamed test'))) return !isShown;
      run.checks.add('kept');
      if (!isShown && !entry.wasThere && isTaken && contains((await run.page.look()).text, name)) {
        run.findings.push({ kind: 'not-shown', subject: name, place });
      }
      return true;
    },
  });
  if (!isKept) return;
  await changeEntries(run, entry);
  await inspect(run);
}

/** Presses what the test has not used yet. Only errors count here: a filter may well do nothing. */
async function explore(run: TestRun): Promise<void> {
  run.isExploring = true;
  const end = performance.now() + EXPLORE_MS;
  const presses = new Map<string, number>();
  for (const { action } of run.steps) presses.set(action, 1);
  const countOf = ({ label }: Control) => presses.get(`press "${label}"`) ?? 0;
  for (let count = 0; count < MAX_EXPLORED && performance.now() < end; count++) {
    const controls = await run.page.do('controls');
    const usable = controls.filter(
      (one) =>
        /button|toggle/.test(one.kind) &&
        one.type !== 'link' &&
        !one.coveredBy &&
        !says('forbidden', one) &&
        countOf(one) < MAX_PRESSES,
    );
    // Cards and fields of a game share their labels. Other buttons need no second press.
    const isShared = ({ label }: Control) => usable.filter((one) => one.label === label).length > 2;
    const next = usable.find((one) => countOf(one) === 0) ?? usable.findLast(isShared);
    if (!next) return;
    presses.set(`press "${next.label}"`, countOf(next) + 1);
    await run.press(next, EXPLORE_REST_MS);
  }
}
