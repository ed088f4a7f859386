// A restless user in the real desktop: with real mouse and keys, by chance, often before the last step
// is done. After each step it compares what must be so.
//
//   SEED=5 STEPS=200 npm run bench restless
//   ONLY=openApp:app.local.alpha,typeMemo,merge npm run bench restless   these steps, as a failure prints them
//   AMONG=edit,typeMemo,merge npm run bench restless                     by chance, only among these
//
// `ON_DISPLAY=:1` uses that screen instead of a virtual one, to watch it or to keep it apart.
// An action is one function in `restless-user/actions`, a rule one in `restless-user/rules.ts`.
import { ensureScreen } from '../scripts/screen.ts';
import { openDisplay } from '../testing/real-desktop.ts';
import type { BenchmarkResult } from './compare.ts';
import { playRestlessUser } from './restless-user/play.ts';

export default async function measureRestlessUser(): Promise<BenchmarkResult> {
  const { SEED = `${Date.now() % 100_000}`, STEPS = '200', ONLY, AMONG, ON_DISPLAY } = process.env;
  ensureScreen();
  const screen = ON_DISPLAY ? undefined : await openDisplay();
  try {
    const { steps, problems } = await playRestlessUser({
      seed: Number(SEED),
      steps: Number(STEPS),
      display: ON_DISPLAY ?? (screen?.name as string),
      only: ONLY?.split(','),
      among: AMONG?.split(','),
      log: console.log,
    });
    const details = [`seed ${SEED}: ${problems.length} broken rules in ${steps.length} steps`];
    return { ratio: 1 - problems.length / steps.length, goal: 1, details };
  } finally {
    screen?.close();
  }
}
