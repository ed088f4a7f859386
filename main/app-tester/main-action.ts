// The main action of an app without a form: a button that does something, a clock that runs, or a
// canvas to draw on.
import { takesStrokes } from './inspect-page.ts';
import type { Control } from './page-kit.ts';
import { hasEffect, type TestRun } from './test-run.ts';
import type { Moment } from './tested-page.ts';

const CLOCK_LIMIT_MS = 3_000;
const clock = /^[^\S\n]*\d{1,2}:\d{2}(?::\d{2})?(?:[.,]\d+)?[^\S\n]*$/m;

/** Presses a button and judges what it did. True if that has led further into the app. */
export async function tryButton(run: TestRun, button: Control): Promise<boolean> {
  const before = await run.page.look();
  const callCount = run.page.calls.length;
  const after = await run.waitForEffect(before, await run.press(button));
  if (!hasEffect(before, after)) return false;
  run.checks.add('used');
  await checkClock(run, button, after);
  const isSilent = !hasEffect({ ...before, ...uncounted }, { ...after, ...uncounted });
  if (after.writes === before.writes) return true;
  if (isSilent) {
    await checkStaleness(run, button, before);
    return false;
  }
  if (run.way.length > 0 || run.savedByButton || !run.keepsEntries) return true;
  await checkLoss(run, button, before, callCount);
  return false;
}

/**
 * What a press has changed and saved should still be there after a reload. If all is as before, it
 * may also be in another view, so the rest of the test watches whether the app ever reads it.
 */
async function checkLoss(
  run: TestRun,
  button: Control,
  before: Moment,
  callCount: number,
): Promise<void> {
  const calls = run.page.calls.slice(callCount);
  const loadedAt = run.page.calls.length;
  await run.startOver();
  const isGone = (await run.page.look()).text === before.text;
  run.savedByButton = { button, calls: isGone ? calls : [], loadedAt };
}

/** A press that only stores something should show at once what the next load will show. */
async function checkStaleness(run: TestRun, button: Control, before: Moment): Promise<void> {
  const loads: string[] = [];
  for (let count = 0; count < 2; count++) {
    await run.page.load();
    loads.push((await run.page.look()).text);
    if (loads[0] === before.text) return;
  }
  // Some pages show something else at every load.
  if (loads[0] === loads[1]) run.find('stale', button.label, button);
}

/** After "Start", the time on the page of a timer has to change. */
async function checkClock(run: TestRun, button: Control, look: Moment): Promise<void> {
  const isTimer =
    /timer|clock|stopwatch|pomodoro|countdown|focus|计时|秒表|番茄|时钟/i.test(
      `${run.goal} ${run.page.runtime.page.title}`,
    ) && clock.test(look.text);
  if (!isTimer || !/^\W*(?:start(?! over)|begin|go|play|开始|启动)/i.test(button.label)) return;
  const digitsOf = ({ text }: Moment) => text.replace(/\D/g, '');
  const end = performance.now() + CLOCK_LIMIT_MS;
  while (digitsOf(await run.page.look()) === digitsOf(look)) {
    if (performance.now() > end) return run.find('clock-stands', button.label, button);
    await run.page.do('sleep', 100);
  }
}

export async function draw(run: TestRun): Promise<boolean> {
  const { page } = run;
  const before = await page.look();
  if (before.canvases.length === 0 || !(await takesStrokes(page))) return false;
  await page.do('sleep', 50);
  // A game moves by itself.
  const isStill = (await page.look()).canvases.join() === before.canvases.join();
  await page.do('draw');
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
