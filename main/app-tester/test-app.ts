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
import { checkClock, tryMainAction } from './main-action.ts';
import { OwnSources } from './own-sources.ts';
import { contains, hasEffect, TestRun } from './test-run.ts';
import { PageHangs, TestedPage } from './tested-page.ts';

export interface TestOptions {
  /** What the user asked for; may hold an address to try. */
  goal?: string | undefined;
  signal?: AbortSignal | undefined;
}

/** A start screen, a button "New", and the form. */
const MAX_STEPS_TO_FORM = 3;
const EXPLORE_MS = 1_500;
const MAX_EXPLORED = 12;
const EXPLORE_REST_MS = 400;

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

async function operate(run: TestRun): Promise<void> {
  const { page, way } = run;
  const tried = new Set<string>();
  for (let step = 0; step < MAX_STEPS_TO_FORM; step++) {
    const form = findForm(await page.do('controls'), run.url !== '');
    const entry = form && (await enter(run, form, ENTRY));
    if (entry) return followEntry(run, entry);
    const buttons = (await run.listButtons()).filter(({ label }) => !tried.has(label));
    const next =
      buttons.find((one) => says('open', one)) ?? buttons.find((one) => says('begin', one));
    if (!next) break;
    tried.add(next.label);
    const before = await page.look();
    const after = await run.press(next);
    if (!hasEffect(before, after)) continue;
    way.push(next.label);
    if (says('open', next)) continue;
    run.checks.add('used');
    await checkClock(run, next, after);
  }
  await tryMainAction(run);
}

async function followEntry(run: TestRun, entry: Entry): Promise<void> {
  const { name, isShown, isStored, isTaken, isNumeric, sentBy } = entry;
  if (!entry.hasEffect) return;
  const place = sentBy && run.sources.placeOfControl(sentBy);
  // Without a button the app saves as one types.
  const isEntry = isTaken || (!sentBy && !isNumeric);
  if (!isEntry || !(isShown || isStored)) return;
  if (isTaken) run.checks.add('added');
  const isKept = await run.expectToLast(isStored, {
    finding: { kind: 'not-kept', subject: name, place },
    async holds() {
      if (!(await run.shows(name)) && !(await run.shows('Renamed test'))) return !isShown;
      run.checks.add('kept');
      if (!isShown && isTaken && contains((await run.page.look()).text, name)) {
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
  const pressed = new Set(run.steps.map(({ action }) => action));
  for (let count = 0; count < MAX_EXPLORED && performance.now() < end; count++) {
    const controls = await run.page.do('controls');
    const next = controls.find(
      (one) =>
        /button|toggle/.test(one.kind) &&
        one.type !== 'link' &&
        !one.coveredBy &&
        !says('forbidden', one) &&
        !pressed.has(`press "${one.label}"`),
    );
    if (!next) return;
    pressed.add(`press "${next.label}"`);
    await run.press(next, EXPLORE_REST_MS);
  }
}
