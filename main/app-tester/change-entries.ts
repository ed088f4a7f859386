// Does to the test's own entries what the app offers: a second one, ticking, deleting, editing, searching.
import {
  ENTRY,
  findForm,
  isSearch,
  numberFor,
  RENAMED_ENTRY,
  SECOND_ENTRY,
  says,
} from './choose-controls.ts';
import { type Entry, enter, linesAdded } from './enter.ts';
import { isHeard } from './inspect-page.ts';
import type { Control, Item } from './page-kit.ts';
import { contains, hasEffect, isNoticeable, type TestRun, withoutFields } from './test-run.ts';

/** Of one entry, beside those that tick, edit and delete it. */
const MAX_ENTRY_BUTTONS = 3;

export async function changeEntries(run: TestRun, first: Entry): Promise<void> {
  if (first.isNumeric || !first.isShown) return;
  await changeShownEntries(run, await addSecond(run, first));
}

/** The page has to show them. */
export async function changeShownEntries(run: TestRun, hasSecond: boolean): Promise<void> {
  const steps = hasSecond ? [search, tick, act, remove, rename] : [search, tick, act, rename];
  for (const step of steps) {
    const count = run.findings.length;
    await step(run);
    // What follows a failure says little.
    if (run.findings.length > count) return;
  }
}

async function addSecond(run: TestRun, first: Entry): Promise<boolean> {
  const { page } = run;
  const controls = await page.do('controls');
  const opener = controls.find((one) => one.label === run.way.at(-1));
  let form = first.isTaken ? findForm(controls) : undefined;
  if (!form && opener) {
    await run.press(opener);
    form = findForm(await page.do('controls'));
  }
  // An editor may still hold the first one.
  if (!form || form.fields.some(({ value }) => contains(value, ENTRY))) return false;
  const count = run.findings.length;
  const second = await enter(run, form, SECOND_ENTRY);
  const refusal = run.findings.slice(count).find(({ kind }) => kind === 'no-effect');
  if (refusal) refusal.kind = 'second-refused';
  if (!second?.isShown) return false;
  if (contains((await page.look()).text, first.name)) return true;
  // Some pages name only the latest, and list them all in another view.
  if (!(await run.shows(first.name))) {
    const promisesList = second.sentBy && /\badd\b|添加|新增|加入/i.test(second.sentBy.label);
    run[promisesList ? 'find' : 'doubt']('overwritten', ENTRY, second.sentBy ?? second.field);
  }
  return false;
}

function itemOf({ page }: TestRun, name: string): Promise<Item | null> {
  const others = [ENTRY, SECOND_ENTRY, RENAMED_ENTRY].filter((one) => one !== name);
  return page.do('item', name, others);
}

async function search(run: TestRun): Promise<void> {
  const { page } = run;
  const controls = await page.do('controls');
  const field = controls.find((one) => isSearch(one) && !one.coveredBy);
  if (!field) return;
  await page.do('fill', field.id, '');
  const before = withoutFields(await page.look());
  await page.do('fill', field.id, 'Second');
  await page.rest();
  let after = withoutFields(await page.look());
  if (!hasEffect(before, after)) {
    await page.do('pressEnter', field.id);
    const button = controls.find((one) => one.kind === 'button' && says('search', one));
    if (button) await page.do('press', button.id);
    await page.rest();
    after = withoutFields(await run.waitForEffect(before, withoutFields(await page.look())));
  }
  run.note(`search for "Second"`, after);
  // The search may be about something else than these entries.
  if (!hasEffect(before, after) && !(await isHeard(page, field))) {
    run.find('no-effect', field.label, field);
  }
  await page.do('fill', field.id, '');
  await page.do('pressEnter', field.id);
  await page.rest();
}

async function tick(run: TestRun): Promise<void> {
  const item = await itemOf(run, ENTRY);
  const control = item?.controls.find(
    (one) => one.kind === 'toggle' || /^[○◯☐✓✔]$|^(?:done|complete|完成|打卡)$/i.test(one.label),
  );
  if (!item || !control) return;
  const { writes } = await run.page.look();
  const after = await run.press(control);
  const changed = await itemOf(run, ENTRY);
  // A finished entry may move elsewhere.
  if (!changed || changed.state === item.state) return;
  run.hasTicked = true;
  const place = run.sources.placeOfControl(control);
  await run.expectToLast(after.writes > writes, {
    finding: { kind: 'change-not-kept', subject: ENTRY, action: `press "${control.label}"`, place },
    holds: async () => (await itemOf(run, ENTRY))?.state !== item.state,
  });
}

/** Presses the entry's other buttons, such as "Watered" or "Move on". */
async function act(run: TestRun): Promise<void> {
  const buttonsOf = async (name: string) =>
    ((await itemOf(run, name))?.controls ?? []).filter(
      (one) =>
        one.kind === 'button' &&
        one.type !== 'link' &&
        !(['remove', 'edit', 'forbidden'] as const).some((kind) => says(kind, one)),
    );
  const labels = new Set((await buttonsOf(ENTRY)).map(({ label }) => label));
  for (const label of [...labels].slice(0, MAX_ENTRY_BUTTONS)) {
    let hadEffect = false;
    // The first of a list can't go up, the last can't go down, and a board has several columns.
    for (const name of [ENTRY, ENTRY, SECOND_ENTRY]) {
      const button = (await buttonsOf(name)).find((one) => one.label === label);
      if (!button || (hadEffect && name === SECOND_ENTRY)) continue;
      const numbers = await fillFields(run, name);
      const before = await run.page.look();
      const after = await run.waitForEffect(before, await run.press(button, undefined, numbers));
      // It may have opened something about the entry.
      if (after.openDialog !== before.openDialog) return;
      if (!contains(after.text, name)) return checkWhetherVanished(run, name, button);
      const changes = linesAdded(before.text, after.text);
      if (changes && numbers.length > 0) {
        const finding = {
          kind: 'change-not-kept',
          subject: name,
          action: `press "${label}"`,
        } as const;
        const holds = async () =>
          !(await run.shows(name)) || (await run.page.look()).text.includes(changes);
        await run.expectToLast(after.writes > before.writes, { finding, holds });
        break;
      }
      if (isNoticeable(before, after)) hadEffect = true;
      else if (hadEffect) break;
      else if (after.writes > before.writes) return checkWhetherStale(run, name, button);
      else if (name === SECOND_ENTRY) run.find('no-effect', label, button);
    }
  }
}

/** Of an entry with a form of its own, such as one for a deposit. Returns the numbers. */
async function fillFields(run: TestRun, name: string): Promise<string[]> {
  const fields = (await itemOf(run, name))?.controls ?? [];
  const numbers: string[] = [];
  for (const field of fields) {
    if (field.type !== 'number' || field.value) continue;
    numbers.push(await run.page.do('fill', field.id, numberFor(field)));
  }
  return numbers;
}

/** A board without the column that a task moves to shows it no more, wherever one looks. */
async function checkWhetherVanished(run: TestRun, name: string, button: Control): Promise<void> {
  run.dropExpectations();
  if (says('finish', button)) return;
  await run.page.load();
  if (!(await run.shows(name))) run.doubt('vanished', name, button);
}

/** The press has only stored something. */
async function checkWhetherStale(run: TestRun, name: string, button: Control): Promise<void> {
  const before = await itemOf(run, name);
  await run.page.load();
  if (!(await run.shows(name))) return;
  const after = await itemOf(run, name);
  run.find(after?.state === before?.state ? 'no-effect' : 'stale', button.label, button);
}

async function remove(run: TestRun): Promise<void> {
  const { page } = run;
  const item = await itemOf(run, SECOND_ENTRY);
  const control = item?.controls.find((one) => one.kind === 'button' && says('remove', one));
  if (!item || !control) return;
  const before = await page.look();
  const { openDialog } = await run.press(control);
  if (openDialog !== before.openDialog && openDialog >= 0) {
    const confirm = (await page.do('controls')).find(
      (one) =>
        one.kind === 'button' &&
        (says('remove', one) || /^(?:ok|yes|确定|确认|是)/i.test(one.label)),
    );
    if (!confirm) return;
    await run.press(confirm);
  }
  const after = await page.look();
  // An offer to undo may still name it, but has no button to delete it.
  const rest = await itemOf(run, SECOND_ENTRY);
  if (rest?.controls.some((one) => says('remove', one))) {
    if (!contains(after.text, ENTRY)) run.find('wrong-deleted', SECOND_ENTRY, control);
    // It may have moved to a bin, or ask once more.
    else if (rest.state === item.state) run.find('delete-without-effect', SECOND_ENTRY, control);
    return;
  }
  run.checks.add('deleted');
  const place = run.sources.placeOfControl(control);
  await run.expectToLast(after.writes > before.writes, {
    finding: { kind: 'delete-not-kept', subject: SECOND_ENTRY, place },
    holds: async () => !contains((await page.look()).text, SECOND_ENTRY),
  });
}

async function rename(run: TestRun): Promise<void> {
  const { page } = run;
  const control = (await itemOf(run, ENTRY))?.controls.find(
    (one) => one.kind === 'button' && says('edit', one),
  );
  if (!control) return;
  const before = await page.look();
  await page.answerPrompts(RENAMED_ENTRY);
  await run.press(control);
  await page.answerPrompts('');
  const controls = await page.do('controls');
  const field = controls.find((one) => one.kind === 'text' && contains(one.value, ENTRY));
  if (field) {
    await page.do('fill', field.id, RENAMED_ENTRY);
    const inScope = controls.filter(({ scope }) => scope === field.scope);
    const submit = findForm(inScope)?.submit;
    if (submit) await page.do('press', submit.id);
    else await page.do('pressEnter', field.id);
    await page.do('leave', field.id);
    await page.rest();
    run.note(`rename "${ENTRY}"`, await page.look());
  }
  const after = await page.look();
  const hasAsked = field !== undefined || after.dialogs.length > before.dialogs.length;
  if (!hasAsked) return;
  if (!contains(after.text, RENAMED_ENTRY)) {
    // With the editor still open, the test has not found out how to save.
    const isOpen = contains(after.values, RENAMED_ENTRY);
    if (!isOpen) run.find('edit-without-effect', ENTRY, control);
    return;
  }
  run.checks.add('changed');
  const place = run.sources.placeOfControl(control);
  await run.expectToLast(after.writes > before.writes, {
    finding: { kind: 'change-not-kept', subject: ENTRY, action: `press "${control.label}"`, place },
    holds: () => run.shows(RENAMED_ENTRY),
  });
}
