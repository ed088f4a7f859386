// The main action of an app without a form: a button that does something, a clock that runs, or a
// canvas to draw on.
import { says } from './choose-controls.ts';
import { takesStrokes } from './inspect-page.ts';
import type { Control } from './page-kit.ts';
import { hasEffect, type TestRun } from './test-run.ts';
import type { Moment } from './tested-page.ts';

const MAX_TRIED = 4;
const CLOCK_LIMIT_MS = 3_000;
const clock = /^\s*\d{1,2}:\d{2}(?::\d{2})?(?:[.,]\d+)?\s*$/m;

export async function tryMainAction(run: TestRun): Promise<void> {
  if ((await draw(run)) || run.checks.has('used')) return;
  const buttons = await run.listButtons();
  const main = buttons.find((one) => says('action', one));
  const tried = [...new Set([main, ...buttons])].filter((one) => one !== undefined);
  for (const button of tried.slice(0, MAX_TRIED)) {
    const before = await run.page.look();
    const after = await run.waitForEffect(before, await run.press(button));
    if (!hasEffect(before, after)) continue;
    run.checks.add('used');
    return checkClock(run, button, after);
  }
  const [first] = tried;
  if (first) run.find('no-effect', first.label, first);
}

/** After "Start", the time on the page of a timer has to change. */
export async function checkClock(run: TestRun, button: Control, look: Moment): Promise<void> {
  const isTimer =
    /timer|clock|stopwatch|pomodoro|countdown|focus|计时|秒表|番茄|时钟/i.test(
      `${run.goal} ${run.page.runtime.page.title}`,
    ) && clock.test(look.text);
  if (!isTimer || !/^\W*(?:start|begin|go|play|开始|启动)/i.test(button.label)) return;
  const digitsOf = ({ text }: Moment) => text.replace(/\D/g, '');
  const end = Date.now() + CLOCK_LIMIT_MS;
  while (digitsOf(await run.page.look()) === digitsOf(look)) {
    if (Date.now() > end) return run.find('clock-stands', button.label, button);
    await run.page.do('sleep', 100);
  }
}

async function draw(run: TestRun): Promise<boolean> {
  const { page } = run;
  const before = await page.look();
  if (before.canvases.length === 0 || !(await takesStrokes(page))) return false;
  await page.do('sleep', 50);
  // A game moves by itself.
  const isStill = (await page.look()).canvases.join() === before.canvases.join();
  await page.do('draw', 0);
  await page.rest();
  const after = await page.look();
  run.note('draw on the canvas', after);
  if (!isStill) return false;
  if (!hasEffect({ ...before, ...uncounted }, { ...after, ...uncounted })) {
    run.find('nothing-drawn', '', run.sources.find('pointermove', 'mousemove', 'touchmove'));
    return true;
  }
  run.checks.add('drawn');
  if (after.canvases[0] === before.canvases[0]) return true;
  const save = (await run.listButtons()).find((one) => /save|保存/i.test(one.label));
  const saved = save ? await run.press(save) : after;
  await run.expectToLast(saved.writes > before.writes, {
    finding: {
      kind: 'drawing-not-kept',
      subject: '',
      place: run.sources.find('toDataURL', 'toBlob', 'drawImage'),
    },
    // It may be kept in a gallery rather than on the canvas.
    holds: async () =>
      hasEffect({ ...before, ...uncounted }, { ...(await page.look()), ...uncounted }),
  });
  return true;
}

/** What a load sets back to zero or goes on counting. */
const uncounted = {
  openDialog: 0,
  signals: 0,
  writes: 0,
  requests: 0,
  outwardCalls: 0,
  dialogs: [],
};
