// What a journey's user does, with the mouse and the keyboard of its page.
import type { actions, StepArgs } from '../../contracts/journeys/steps.ts';
import { type JourneyPage, Miss } from './journey-page.ts';

type Actions = {
  [Name in keyof typeof actions]: (page: JourneyPage, args: StepArgs<Name>) => Promise<unknown>;
};

/** From one control to the next. Changes are saved meanwhile, and entries get times of their own. */
export const PAUSE_MS = 1_000;
/** In a game, keys follow each other at once. */
const KEY_PAUSE_MS = 10;

const listOf = <T>(given: T | T[]): T[] => (Array.isArray(given) ? given : [given]);

export const journeyActions: Actions = {
  async press(page, [labels, near]) {
    for (const label of listOf(labels)) {
      await page.do('begin', PAUSE_MS);
      await page.until(async () => page.click([await page.do('reach', 'button', label, near)]));
    }
  },
  async fill(page, [label, value, near]) {
    await page.do('begin', PAUSE_MS);
    await page.until(() => fill(page, label, value, near));
  },
  async enter(page, [label, values, near]) {
    for (const value of listOf(values)) {
      await journeyActions.fill(page, [label, value, near]);
      await page.pressKey('Enter');
    }
  },
  async choose(page, args) {
    const [label, option, near] = args;
    await page.do('begin', PAUSE_MS);
    await page.until(async () => {
      const button = await page.do('reachOption', args);
      if (button) return page.click([button]);
      await page.do('set', 'list', label, option, near);
      await page.rest();
    });
  },
  tick: (page, args) => turn(page, args, true),
  untick: (page, args) => turn(page, args, false),
  async key(page, [name, times = 1]) {
    for (let count = 0; count < times; count++) {
      await page.do('begin', KEY_PAUSE_MS);
      await page.pressKey(name);
    }
  },
  async draw(page, [target, places]) {
    await page.do('begin', KEY_PAUSE_MS);
    await page.until(async () => page.click(await page.do('trace', target, places)));
  },
  async drag(page, args) {
    await page.do('begin', PAUSE_MS);
    await page.until(async () => page.drag(...(await page.do('reachBoth', args))));
  },
  async file(page, [label, name, text]) {
    await page.do('begin', PAUSE_MS);
    await page.offerFile(name, text);
    await page.until(async () => page.click([await page.do('reach', 'file', label)]));
    await page.until(async () => {
      if (page.hasOfferedFile) throw new Miss(`"${label}" to ask for a file`);
    });
  },
  async scroll(page) {
    await page.do('begin', PAUSE_MS);
    await page.do('scrollToEnd');
    await page.rest();
  },
  answer: (page, [value]) => page.do('answer', value),
  async later(page, [duration]) {
    const unitsMs = { ms: 1, s: 1_000, m: 60_000, h: 3_600_000, d: 86_400_000 };
    let ms = 0;
    for (const [, count, unit] of duration.matchAll(/([\d.]{1,20})(ms|[smhd])/g))
      ms += Number(count) * unitsMs[unit as keyof typeof unitsMs];
    await page.pass(ms);
  },
  async reload(page) {
    await page.do('endStep', PAUSE_MS);
    await page.noteUsed();
    await page.load();
  },
};

/** Also takes the id of a control that the page has listed. */
export async function fill(
  page: JourneyPage,
  label: string | number,
  value: string,
  near?: string,
): Promise<void> {
  await page.click([await page.do('reach', 'field', label, near)]);
  if (await page.do('beginTyping', label, near)) return page.type(value);
  await page.do('set', 'field', label, value, near);
  await page.rest();
}

async function turn(page: JourneyPage, [label, near]: StepArgs<'tick'>, wanted: boolean) {
  await page.do('begin', PAUSE_MS);
  await page.until(async () => {
    if ((await page.do('isOn', label, near)) !== wanted)
      await page.click([await page.do('reach', 'toggle', label, near)]);
  });
}
