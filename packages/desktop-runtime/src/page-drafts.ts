// An agent may fill in the very form that the user has left half filled in. The user's text makes room for
// the agent's entry, and comes back when the page has taken that.
import type { FieldAccess, FieldValue } from './page-state.ts';

type Field = HTMLInputElement;

interface Draft {
  field: Field;
  description: object;
  value: FieldValue;
  initial: FieldValue;
}

/** Runs in the page, beside `followUserState`. Call the result before each step of an agent. */
export function lendForms(fields: FieldAccess): () => void {
  /** An agent may think this long between its steps. */
  const maxLoanMs = 60_000;
  const maxStepMs = 5000;
  /** Later, a field that looks the same is more likely another one. */
  const maxClosedMs = 600_000;
  const checkEveryMs = 100;
  /** The page may render its form anew once it has stored the entry. */
  const settleChecks = 4;
  /** What the user has typed, as of the agent's present step. */
  let typed: Draft[] = [];
  let lent: Draft[] = [];
  /** The page has closed their form after the agent's entry. The user may open it again. */
  let closed: Draft[] = [];
  let closedAt = 0;
  let isInStep = false;
  /** What the agent has entered beside these. */
  const entered = new Map<Field, string>();
  /** While the fields change from here. */
  let isOwnChange = false;
  let stepTimer = 0;
  let loanTimer = 0;

  const findTyped = (): Draft[] =>
    fields.list().flatMap((field) => {
      const value = fields.read(field);
      const initial = fields.initialOf(field, value);
      // The page reports a box that an agent has ticked like one of the user's.
      const isText = typeof value !== 'boolean' && !field.isContentEditable;
      if (!isText || initial === undefined || `${initial}` === `${value}`) return [];
      return { field, description: fields.describe(field), value, initial };
    });

  /** Whatever else holds fields may save as one types, and would store them without the user's text. */
  const isSubmitted = (form: HTMLFormElement | null) =>
    !!form?.querySelector('[type="submit"], button:not([type])');
  /** What belongs to one entry, as a rule. */
  const findForm = ({ form, parentElement }: Field) => {
    let element = isSubmitted(form) ? form : parentElement;
    while (element && !element.querySelector('button, [type="submit"]')) {
      element = element.parentElement;
    }
    return element;
  };

  const noteEntry = ({ isTrusted, target }: Event) => {
    if (isTrusted || isOwnChange || typed.length + lent.length === 0) return;
    const field = target as Field;
    const form = findForm(field);
    const isUsed = (draft: Draft) => draft.field === field || !!form?.contains(draft.field);
    const used = typed.filter(isUsed);
    lent.push(...used);
    if (!lent.some(isUsed)) return;
    // The page may tidy it up.
    setTimeout(() => entered.set(field, `${fields.read(field)}`));
    typed = typed.filter((draft) => !used.includes(draft));
    isOwnChange = true;
    for (const draft of used) {
      const isEmptied = draft.field !== field && isSubmitted(field.form);
      if (isEmptied || draft.field === field) fields.forget(draft.field);
      if (isEmptied) fields.write(draft.field, draft.initial);
    }
    isOwnChange = false;
    watchFromNow();
  };
  addEventListener('input', noteEntry, { capture: true, passive: true });

  const isEntryTaken = () =>
    [...entered].some(([field, value]) => !field.isConnected || `${fields.read(field)}` !== value);

  /** Returns those whose fields the user doesn't see. */
  const fill = (drafts: Draft[]): Draft[] => {
    const present = fields.list();
    isOwnChange = true;
    const unseen = drafts.filter(({ field: old, description, value, initial }) => {
      const field = old.isConnected ? old : present.find((one) => fields.isSame(one, description));
      if (!field) return true;
      const now = fields.read(field);
      const isFree = `${now}` === '' || `${now}` === `${initial}`;
      if (isFree && fields.initialOf(field, now) === undefined) fields.write(field, value, true);
      return !field.checkVisibility();
    });
    isOwnChange = false;
    return unseen;
  };
  const giveBack = () => {
    if (lent.length === 0) return;
    closed = [...fill(lent), ...closed];
    closedAt = performance.now();
    lent = [];
    entered.clear();
  };
  addEventListener('focusin', () => {
    if (isInStep || closed.length === 0) return;
    closed = performance.now() - closedAt < maxClosedMs ? fill(closed) : [];
  });

  const watch = (endsAt: number, checksTaken = 0) => {
    if (performance.now() > endsAt || checksTaken === settleChecks) giveBack();
    if (lent.length === 0) return;
    const taken = isEntryTaken() ? checksTaken + 1 : 0;
    loanTimer = window.setTimeout(watch, checkEveryMs, endsAt, taken);
  };
  function watchFromNow(): void {
    clearTimeout(loanTimer);
    watch(performance.now() + maxLoanMs);
  }

  /** From here on, the page itself may report changes, as for a button that counts up. */
  const endStep = () => {
    clearTimeout(stepTimer);
    typed = [];
    isInStep = false;
  };
  for (const type of ['keydown', 'pointerdown'])
    addEventListener(type, ({ isTrusted }) => isTrusted && endStep(), { capture: true });

  return () => {
    endStep();
    isInStep = true;
    typed = findTyped().filter(({ field }) => !lent.some((draft) => draft.field === field));
    stepTimer = window.setTimeout(endStep, maxStepMs);
    watchFromNow();
  };
}
