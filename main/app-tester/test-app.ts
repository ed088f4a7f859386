// Uses an app as its user would: enters something, changes and deletes it, loads the page anew, and
// presses what is left. Run it on a trial copy, because nothing is spared.
import type { Finding, SelfTestReport } from '../../contracts/self-test/report.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import type { RuntimePage } from '../app-views/runtime-page.ts';
import { changeEntries, changeShownEntries } from './change-entries.ts';
import {
  ENTRY,
  findForm,
  OTHER_ENTRY,
  RENAMED_ENTRY,
  SECOND_ENTRY,
  says,
} from './choose-controls.ts';
import { findCodingErrors } from './coding-errors.ts';
import { checkWhetherRefused, type Entry, enter } from './enter.ts';
import { findDeadButtons, findIllegibleTexts, findOverflow } from './inspect-page.ts';
import { draw, tryButton } from './main-action.ts';
import { OwnSources } from './own-sources.ts';
import type { Control } from './page-kit.ts';
import { contains, hasEffect, isNoticeable, TestRun } from './test-run.ts';
import { PageHangs, TestedPage } from './tested-page.ts';
import { findUnreadData } from './unread-data.ts';
import { findUnsetMembers } from './unset-members.ts';

export interface TestOptions {
  /** What the user asked for; may hold an address to try. */
  goal?: string | undefined;
  signal?: AbortSignal | undefined;
}

const MAX_STEPS_TO_FORM = 7;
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
    await addFindings(run, [findUnsetMembers]);
    await inspect(run);
    await operate(run);
    const stepCount = run.steps.length;
    await run.loadAnew();
    if (run.isElsewhere) {
      await changeShownEntries(run, contains((await page.look()).text, SECOND_ENTRY));
      await run.loadAnew();
    }
    await explore(run, run.checks.has('added') ? stepCount : 0);
    findLosses(run);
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

/** What the test has entered or saved, and never met again in any view. */
function findLosses(run: TestRun): void {
  const { savedByButton: saved, page } = run;
  const unread = saved && findUnreadData(saved.calls, page.calls.slice(saved.loadedAt));
  if (saved && unread) run.find('never-read', unread, saved.button);
  if (run.unseenEntry && !run.hasShown(run.unseenEntry.name)) {
    const { name, sentBy, field } = run.unseenEntry;
    run.find('never-shown', name, sentBy ?? field);
  }
}

const inspect = (run: TestRun) =>
  addFindings(run, [findDeadButtons, findIllegibleTexts, findOverflow]);

async function addFindings(
  run: TestRun,
  searches: ((page: TestedPage) => Promise<Finding[]>)[],
): Promise<void> {
  for (const search of searches) {
    for (const finding of await search(run.page)) {
      const isKnown = run.findings.some(({ subject }) => subject === finding.subject);
      if (!isKnown) run.findings.push({ place: run.sources.find(finding.subject), ...finding });
    }
  }
}

/** Looks for a form, if need be behind a start screen, a button "New" or a day of a calendar. */
async function operate(run: TestRun): Promise<void> {
  const { page, way } = run;
  const tried = new Set<string>();
  /** Fields that only set something, such as the minutes of a timer. */
  const settings = new Set<string>();
  let first: Control | undefined;
  for (let step = 0; step <= MAX_STEPS_TO_FORM; step++) {
    const fields = (await page.do('controls')).filter(({ label }) => !settings.has(label));
    const form = findForm(fields, run.url !== '');
    const entry = form && (await enter(run, form, ENTRY));
    if (entry && !(entry.isNumeric && !entry.sentBy)) {
      await checkWhetherRefused(run, form, entry);
      return followEntry(run, entry);
    }
    if (entry) {
      settings.add(entry.field.label);
      if (entry.hasWritten) await expectSetting(run, entry);
    }
    if (step === 0 && (await draw(run))) return;
    const next = await chooseNext(run, tried);
    if (!next && way.length === 0) break;
    if (!next) {
      await run.startOver();
      continue;
    }
    first ??= next;
    tried.add(next.label);
    if (await tryButton(run, next)) {
      way.push(next.label);
      await addFindings(run, [findDeadButtons]);
    }
    if (run.findings.some(({ kind }) => kind === 'stale')) return;
  }
  if (first && !run.checks.has('used')) run.find('no-effect', first.label, first);
}

/** What the app saved as it was set has to come back. Later presses may rightly change it. */
async function expectSetting(run: TestRun, { name, field }: Entry): Promise<void> {
  const place = run.sources.placeOfControl(field);
  run.expectLater({
    finding: { kind: 'setting-not-kept', subject: field.label, place },
    async holds() {
      const find = async () =>
        (await run.page.do('controls')).find(({ label }) => label === field.label);
      let same = await find();
      if (!same) {
        await run.goTheWay();
        same = await find();
      }
      return !same || same.value === name;
    },
  });
  await run.loadAnew();
}

async function chooseNext(run: TestRun, tried: Set<string>): Promise<Control | undefined> {
  const buttons = (await run.listButtons()).filter(({ label }) => !tried.has(label));
  for (const kind of ['open', 'begin', 'action'] as const) {
    const wanted = buttons.find((one) => says(kind, one));
    if (wanted) return wanted;
  }
  return buttons[0];
}

async function followEntry(run: TestRun, entry: Entry): Promise<void> {
  const { name, isShown, isStored, isTaken, isNumeric, field, sentBy } = entry;
  if (!entry.hasEffect) return;
  if (isNumeric && entry.hasWritten && sentBy && says('set', sentBy)) {
    return expectSetting(run, entry);
  }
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
      const atOnce = await run.page.look();
      if (!(await run.shows(name, RENAMED_ENTRY))) return !isShown;
      run.checks.add('kept');
      run.isElsewhere = !contains(atOnce.text, name);
      if (!isShown && !entry.wasThere && isTaken && contains(atOnce.text, name)) {
        run.findings.push({ kind: 'not-shown', subject: name, place });
      }
      return true;
    },
  });
  // A total or a counter may be all that a page tells of an entry.
  const isUnseen = isTaken && !isShown && !entry.wasThere && !entry.hasChangedText;
  if (isUnseen && !isNumeric) run.unseenEntry = entry;
  if (!isKept) return;
  await changeEntries(run, entry);
  await tryOtherForm(run, entry);
  await inspect(run);
}

/** Such as the one for expenses, once there are people to share them. */
async function tryOtherForm(run: TestRun, { sentBy }: Entry): Promise<void> {
  const controls = await run.page.do('controls');
  const own = controls.find(({ label }) => label === sentBy?.label);
  const form = findForm(controls.filter(({ scope }) => scope !== own?.scope));
  if (!sentBy || !form?.submit || form.submit.label === sentBy.label) return;
  if (!(['accept', 'open'] as const).some((kind) => form.submit && says(kind, form.submit))) return;
  const entry = await enter(run, form, OTHER_ENTRY);
  if (!entry?.isTaken || !entry.isShown || entry.isNumeric) return;
  const place = run.sources.placeOfControl(form.submit);
  await run.expectToLast(entry.hasWritten, {
    finding: { kind: 'not-kept', subject: entry.name, place },
    holds: () => run.shows(entry.name),
  });
}

/**
 * Presses what the test has not used since `firstStep`. Only what is certainly wrong counts here: a
 * filter may well do nothing.
 */
async function explore(run: TestRun, firstStep: number): Promise<void> {
  run.isExploring = true;
  const end = performance.now() + EXPLORE_MS;
  const presses = new Map<string, number>();
  for (const { action } of run.steps.slice(firstStep)) presses.set(action, 1);
  const countOf = ({ label }: Control) => presses.get(`press "${label}"`) ?? 0;
  const known = new Set<string>();
  let hasMovedOn = false;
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
    if (usable.some(({ label }) => !known.has(label))) await addFindings(run, [findDeadButtons]);
    for (const { label } of usable) known.add(label);
    // Cards and fields of a game share their labels. Other buttons need no second press.
    const isShared = ({ label }: Control) => usable.filter((one) => one.label === label).length > 2;
    const isNew = (one: Control) => countOf(one) === 0;
    const next =
      (hasMovedOn && usable.find((one) => isNew(one) && says('goBack', one))) ||
      usable.find(isNew) ||
      usable.findLast(isShared);
    if (!next) return;
    presses.set(`press "${next.label}"`, countOf(next) + 1);
    const before = await run.page.look();
    const after = await run.press(next, EXPLORE_REST_MS);
    const mustAct = (run.hasTicked && says('tidy', next)) || (hasMovedOn && says('goBack', next));
    if (mustAct && !hasEffect(before, await run.waitForEffect(before, after))) {
      run.findOnce('no-effect', next.label, next);
    }
    hasMovedOn = isNoticeable(before, after);
  }
}
