// Fills a form as a user would, sends it, and sees whether the app has taken it.
import { ENTRY_NUMBER, type Form, findForm, says, valueFor } from './choose-controls.ts';
import type { Control } from './page-kit.ts';
import { contains, hasEffect, type TestRun } from './test-run.ts';

export interface Entry {
  /** What identifies it: its text, or a number. */
  name: string;
  isNumeric: boolean;
  /** The user's own data may hold the same text or number. */
  wasThere: boolean;
  /** The page shows it outside of the field. */
  isShown: boolean;
  isStored: boolean;
  /** The form took it: the field is empty again, or gone. */
  isTaken: boolean;
  hasWritten: boolean;
  hasEffect: boolean;
  field: Control;
  sentBy: Control | undefined;
}

/** Undefined when the form has no field to fill. */
export async function enter(run: TestRun, form: Form, text: string): Promise<Entry | undefined> {
  const { page } = run;
  const before = await page.look();
  const [callCount, loadCount] = [page.calls.length, page.unaskedLoads];
  const filled = await fill(run, form, text);
  if (!filled) return undefined;
  const { field, name } = filled;
  const isRefused = await page.do('isRefused', field.id);
  const ready = await page.look();
  // Many buttons are disabled until the form is filled.
  const sentBy = form.submit ?? findForm(await page.do('controls'), run.url !== '')?.submit;
  if (sentBy) await page.do('press', sentBy.id);
  else await page.do('pressEnter', field.id);
  await page.rest();
  const isLive = before.text !== ready.text || before.writes !== ready.writes;
  const first = await page.look();
  const after = isLive ? first : await run.waitForEffect(ready, first);
  run.note(`enter "${name}" and press "${sentBy?.label ?? 'Enter'}"`, after);

  const own = (await page.do('controls')).find(({ id }) => id === field.id);
  const hadEffect = isLive || hasEffect(ready, after);
  if (page.unaskedLoads > loadCount) {
    run.find('reloads', sentBy?.label ?? field.label, sentBy ?? field);
  } else if (hadEffect) run.checks.add('used');
  else if (!isRefused) {
    run.find('no-effect', sentBy?.label ?? field.label, sentBy ?? field);
    const [finding] = run.findings.slice(-1);
    if (finding && !mustTake(form, field, sentBy)) finding.isDoubtful = true;
  }
  return {
    name,
    isNumeric: name === ENTRY_NUMBER,
    wasThere: contains(before.text, name),
    isShown: contains(after.text, name) && !contains(before.text, name),
    isStored: page.hasStored(name, after, callCount),
    isTaken: !own?.value,
    hasWritten: after.writes > before.writes,
    hasEffect: hadEffect && page.unaskedLoads === loadCount,
    field,
    sentBy,
  };
}

/** Returns the field by which the entry can be recognised. */
async function fill(
  run: TestRun,
  { fields }: Form,
  entry: string,
): Promise<{ field: Control; name: string } | undefined> {
  const { page, url } = run;
  let first: Control | undefined;
  let named: Control | undefined;
  let name = ENTRY_NUMBER;
  for (const field of fields) {
    if (field.kind === 'choice') await page.do('choose', field.id);
    if (field.kind === 'toggle' && field.isRequired) await page.do('press', field.id);
    if (field.kind !== 'text') continue;
    const isFigure = field.type === 'number' && field.value !== '';
    if (field.value && !isFigure && !says('url', field)) continue;
    // Another figure than before, so that a result has to change.
    const value = isFigure
      ? `${Number(field.value) + 1}`
      : valueFor(field, { entry, isFirstText: !named, url });
    if (!value) continue;
    const typed = await page.do('fill', field.id, value);
    if (value !== url) run.hasInventedInput = true;
    first ??= field;
    if (value !== entry) continue;
    named = field;
    name = typed;
  }
  const field = named ?? first;
  return field && { field, name };
}

/** Any name or number will do for an entry; a formula or a colour code has to have the right form. */
const mustTake = ({ fields }: Form, { label, type }: Control, sentBy: Control | undefined) =>
  type === 'number' ||
  fields.length > 1 ||
  /add|save|new|log|添加|新增|保存|记|创建/i.test(sentBy?.label ?? '') ||
  /name|title|task|todo|note|item|text|what|名|标题|任务|事项|内容/i.test(label);
