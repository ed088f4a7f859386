// Fills a form as a user would, sends it, and sees whether the app has taken it.
import { type Form, findForm, numberFor, says, valueFor } from './choose-controls.ts';
import type { Control } from './page-kit.ts';
import { contains, hasEffect, type TestRun, withoutFields } from './test-run.ts';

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
  hasChangedText: boolean;
  /** The lines that have appeared. */
  answer: string;
  hasEffect: boolean;
  field: Control;
  sentBy: Control | undefined;
}

/** Of the numbers in one form: an upper value comes first or last, and neither is a mistake. */
type NumberOrder = 'falling' | 'rising';

/** Undefined when the form has no field to fill. */
export async function enter(
  run: TestRun,
  form: Form,
  text: string,
  order: NumberOrder = 'falling',
): Promise<Entry | undefined> {
  const { page } = run;
  const before = await page.look();
  const [callCount, loadCount] = [page.calls.length, page.unaskedLoads];
  const filled = await fill(run, form, text, order);
  if (!filled) return undefined;
  const { field, name, numbers } = filled;
  const isRefused = await page.do('isRefused', field.id);
  const ready = await page.look();
  // Many buttons are disabled until the form is filled.
  const sentBy = form.submit ?? findForm(await page.do('controls'), run.url !== '')?.submit;
  if (sentBy) await page.do('press', sentBy.id);
  else await page.do('pressEnter', field.id);
  await page.rest();
  const isLive = before.text !== ready.text || before.writes !== ready.writes;
  const first = withoutFields(await page.look());
  // An emptied field is no effect yet.
  const sent = withoutFields(ready);
  const after = isLive ? first : withoutFields(await run.waitForEffect(sent, first));
  run.note(`enter "${name}" and press "${sentBy?.label ?? 'Enter'}"`, after, numbers);

  const own = (await page.do('controls')).find(({ id }) => id === field.id);
  const hadEffect = isLive || hasEffect(sent, after);
  if (page.unaskedLoads > loadCount) {
    run.find('reloads', sentBy?.label ?? field.label, sentBy ?? field);
  } else if (hadEffect) run.checks.add('used');
  else if (!isRefused) {
    const isSure = mustTake(form, field, sentBy);
    run[isSure ? 'find' : 'doubt']('no-effect', sentBy?.label ?? field.label, sentBy ?? field);
  }
  return {
    name,
    isNumeric: !Number.isNaN(Number(name)),
    wasThere: contains(before.text, name),
    isShown: contains(after.text, name) && !contains(before.text, name),
    isStored: page.hasStored(name, after, callCount),
    isTaken: !own?.value,
    hasWritten: after.writes > before.writes,
    answer: linesAdded(before.text, after.text),
    hasChangedText: after.text !== before.text || after.canvases.join() !== before.canvases.join(),
    hasEffect: hadEffect && page.unaskedLoads === loadCount,
    field,
    sentBy,
  };
}

export function linesAdded(before: string, after: string): string {
  const old = new Set(before.split('\n'));
  const added = after.split('\n').filter((line) => !old.has(line));
  return added.join('\n').trim();
}

const refusal =
  /\b(?:please|enter|must|invalid|not valid|required|at least|needs?)\b|请|必须|无效|不能为空|至少/i;

/** Numbers within the limits of their fields are nothing to refuse, and least of all two times. */
export async function checkWhetherRefused(run: TestRun, form: Form, first: Entry): Promise<void> {
  const isCalculator = form.fields.every(({ kind, type }) => kind !== 'text' || type === 'number');
  if (!isCalculator || first.isTaken || first.hasWritten || !refusal.test(first.answer)) return;
  const count = run.findings.length;
  await enter(run, form, '', 'rising');
  run.findings.length = count;
  const { text } = await run.page.look();
  if (text.includes(first.answer)) {
    run.find('refuses-all', first.answer.slice(0, 80), first.sentBy ?? first.field);
  }
}

/** Returns the field by which the entry can be recognised. */
async function fill(
  run: TestRun,
  { fields }: Form,
  entry: string,
  order: NumberOrder,
): Promise<{ field: Control; name: string; numbers: string[] } | undefined> {
  const { page, url } = run;
  let first: Control | undefined;
  let named: Control | undefined;
  let name = '';
  const numbers: string[] = [];
  for (const field of fields) {
    if (field.kind === 'choice') await page.do('choose', field.id);
    if (field.kind === 'toggle' && field.isRequired) await page.do('press', field.id);
    if (field.kind !== 'text') continue;
    const isFigure = field.type === 'number' && field.value !== '';
    if (field.value && !isFigure && !says('url', field)) continue;
    const step = order === 'falling' ? -numbers.length : numbers.length;
    const isNumber = field.type === 'number';
    const value = isNumber
      ? numberFor(field, step)
      : valueFor(field, { entry, isFirstText: !named, url });
    if (!value) continue;
    const typed = await page.do('fill', field.id, value);
    if (value !== url) run.hasInventedInput = true;
    if (/^\d+$/.test(typed)) numbers.push(typed);
    if (!first) {
      first = field;
      name = typed;
    }
    if (value !== entry) continue;
    named = field;
    name = typed;
  }
  const field = named ?? first;
  return field && { field, name, numbers };
}

/** Any name or number will do for an entry; a formula or a colour code has to have the right form. */
const mustTake = ({ fields }: Form, { label, type }: Control, sentBy: Control | undefined) =>
  type === 'number' ||
  fields.length > 1 ||
  /add|save|new|log|添加|新增|保存|记|创建/i.test(sentBy?.label ?? '') ||
  /name|title|task|todo|note|item|text|what|名|标题|任务|事项|内容/i.test(label);
