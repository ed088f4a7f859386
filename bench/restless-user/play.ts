import { startBrowserSite } from '../../testing/browser-site.ts';
import * as apps from './actions/apps.ts';
import * as browser from './actions/browser.ts';
import * as chat from './actions/chat.ts';
import * as editing from './actions/editing.ts';
import * as program from './actions/program.ts';
import { startRestlessModel } from './model.ts';
import { finalRules, rules } from './rules.ts';
import { inTime, RestlessUser } from './user.ts';

const { restart, killAndStart, closeWindow, reloadShell, ...others } = program;
const usual = { ...apps, ...browser, ...chat, ...editing, ...others };
const rare = { restart, killAndStart, closeWindow, reloadShell };
/** An action returns false if there was nothing to press. */
const actions: Record<string, (user: RestlessUser) => Promise<unknown>> = { ...usual, ...rare };
const usualNames = Object.keys(usual);
const names = [...usualNames, ...usualNames, ...usualNames, ...Object.keys(rare)];

export interface Play {
  seed: number;
  steps: number;
  display: string;
  /** Exactly these steps, as in `send:hangs`: an action and its choices. */
  only?: string[] | undefined;
  /** Chooses among these actions alone. */
  among?: string[] | undefined;
  log?(line: string): void;
}

/** Returns the steps, in the form of `only`, and the rules that were broken. */
export async function playRestlessUser(options: Play) {
  const { seed, display, only, among = names, log = () => {} } = options;
  const steps: string[] = [];
  const problems: string[] = [];
  const complain = (rule: string, detail: string) => {
    problems.push(`${rule}: ${detail}\nONLY=${steps.slice(-12).join()}`);
    log(`✗ ${problems.at(-1)}`);
  };
  const [model, site] = await Promise.all([startRestlessModel(), startBrowserSite()]);
  const user = new RestlessUser({ seed, display, model, site, complain });
  const { chance } = user;

  const check = async (list: typeof rules) => {
    for (const [rule, findProblem] of Object.entries(list)) {
      const problem = await inTime(findProblem(user), 300_000).catch(String);
      if (problem) complain(rule, problem);
    }
  };
  const takeStep = async () => {
    const name = chance.pick(...(only ? Object.keys(actions) : among));
    // A restless user doesn't wait for each result.
    const isPatient = chance.pick('look', 'hurry') === 'look';
    const index = steps.push(name) - 1;
    const result = await inTime(actions[name]?.(user) ?? Promise.reject(), 300_000).catch(
      (error: Error) => complain(`${name} can be done`, error.message),
    );
    if (result === false) return steps.pop();
    steps[index] = chance.choices.join(':');
    log(`${steps.length} ${steps[index]} (${Math.round(performance.now() / 1000)} s)`);
    if (isPatient) await check(rules);
    if (steps.length % 20 === 0) await check(finalRules);
  };

  await user.start();
  try {
    if (only) {
      for (const step of only) {
        chance.begin(step.split(':'));
        await takeStep();
      }
    } else {
      while (steps.length < options.steps) {
        chance.begin();
        await takeStep();
      }
    }
    await check(finalRules);
    await user.quit();
  } finally {
    // What the program has stored and logged may tell the cause.
    await user.desktop.close({ keepsHome: problems.length > 0 });
    if (problems.length > 0) log(`The user's folder is kept: ${user.home}`);
    await model.close();
    site.close();
  }
  return { steps, problems };
}
