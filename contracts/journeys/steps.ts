// The steps of a journey. Each is a short tuple, because models pay for every token.
import { z } from 'zod';

const isSoundPattern = (text: string) => {
  const [, source = '', flags] = /^\/(.+)\/([gimsu]*)$/s.exec(text) ?? [];
  try {
    RegExp(source, flags);
    return true;
  } catch {
    return false;
  }
};
const text = z
  .union([z.string().min(1), z.number()])
  .transform(String)
  .refine(isSoundPattern);
/** May be empty, to clear a field. */
const value = z.union([z.string(), z.number()]).transform(String);
const percent = z
  .union([z.number(), z.string().regex(/^[\d.]+%$/)])
  .transform((given) => Number.parseFloat(String(given)))
  .refine((share) => share >= 0 && share <= 100);
const point = z.tuple([percent, percent]);
const manyOf = <Schema extends z.ZodType>(one: Schema) => z.union([one, z.array(one).min(1)]);
const form = <Schema extends z.ZodType>(args: string, schema: Schema) => ({ args, schema });

/** What a user does, with the arguments of each step. */
export const actions = {
  press: form('label|[labels] near?', z.tuple([manyOf(text), text.optional()])),
  fill: form('label value near?', z.tuple([text, value, text.optional()])),
  enter: form('label value|[values] near?', z.tuple([text, manyOf(text), text.optional()])),
  choose: form('label option near?', z.tuple([text, text, text.optional()])),
  tick: form('label near?', z.tuple([text, text.optional()])),
  untick: form('label near?', z.tuple([text, text.optional()])),
  key: form('name times?', z.tuple([text, z.int().min(1).max(200).optional()])),
  draw: form('target [[x%,y%],…]', z.tuple([text, z.array(point).min(1)])),
  drag: form('what to', z.tuple([text, text])),
  file: form('label name text?', z.tuple([text, text, value.optional()])),
  scroll: form('', z.tuple([])),
  answer: form('text|false', z.tuple([z.union([value, z.boolean()])])),
  later: form('"1h30m"', z.tuple([z.string().regex(/^(?:\d+(?:\.\d+)?(?:ms|s|m|h|d) ?)+$/)])),
  reload: form('', z.tuple([])),
};

/** What the page must show. */
export const looks = {
  sees: form('text', z.tuple([text])),
  lacks: form('text', z.tuple([text])),
  count: form('text n', z.tuple([text, z.int().min(0)])),
  value: form(
    'label text|true|false near?',
    z.tuple([text, z.union([value, z.boolean()]), text.optional()]),
  ),
  colour: form('target [x%,y%] "#hex"', z.tuple([text, point, z.string().regex(/^#[\da-f]{6}$/i)])),
  effect: form('"saved x.csv…"|"copied …"|"printed"|"sound"', z.tuple([text])),
};

const forms = { ...actions, ...looks };
export type Verb = keyof typeof forms;
export type StepArgs<Name extends Verb> = z.output<(typeof forms)[Name]['schema']>;

/** One that isn't made up of others. */
export type SingleStep = { [Name in Verb]: [Name, ...StepArgs<Name>] }[Verb];
export type JourneyStep = SingleStep | [verb: 'repeat', times: number, steps: JourneyStep[]];

const MAX_REPEATS = 200;
const repeat = z.tuple([z.int().min(1).max(MAX_REPEATS), z.array(z.unknown()).min(1)]);

export const isLook = ([verb]: JourneyStep): boolean => verb in looks;

/** They change nothing by themselves. Waiting does: clocks and countdowns offer nothing to press. */
const idleActions: (keyof typeof actions)[] = ['answer', 'reload'];

export const isUse = ([verb]: JourneyStep): boolean =>
  verb in actions && !idleActions.some((one) => one === verb);

/** Throws what was expected instead. */
export function parseStep(step: unknown): JourneyStep {
  const [verb, ...args] = Array.isArray(step) ? step : [];
  if (verb === 'repeat') {
    const { data } = repeat.safeParse(args);
    if (data) return ['repeat', data[0], data[1].map(parseStep)];
    throw new Error(`${JSON.stringify(step)} has to be ["repeat", n, [steps]]`);
  }
  if (typeof verb !== 'string' || !Object.hasOwn(forms, verb)) {
    const verbs = [...Object.keys(forms), 'repeat'].join(', ');
    throw new Error(`${JSON.stringify(step)} has to begin with one of ${verbs}`);
  }
  const { args: expected, schema } = forms[verb as Verb];
  const { data } = schema.safeParse(args);
  if (data) return [verb, ...data] as SingleStep;
  throw new Error(`${JSON.stringify(step)} has to be: ${verb} ${expected}`);
}
