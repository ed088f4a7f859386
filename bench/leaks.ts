// Creates and deletes 20 apps, by the app builder and the main chat in turn, and compares what the
// desktop then holds with the state after the second. The ratio is that of the main process's memory.
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findAppPage } from '../testing/app-views.ts';
import type { OpenDesktop } from '../testing/desktop-driver.ts';
import { startModelServer } from '../testing/model-server.ts';
import { openScriptedChat } from '../testing/scripted-chat.ts';
import type { BenchmarkResult } from './compare.ts';
import { attachInspector, type Inspector, inspectorEnv } from './leaks/inspector.ts';
import { listProcessTree } from './processes.ts';
import { inTemporaryFolder } from './sample-app.ts';
import { faults } from './wishes/faults.ts';
import { roads } from './wishes/roads.ts';
import { ScriptedAuthor, type Trial } from './wishes/scripted-author.ts';
import { wishes } from './wishes/wishes.ts';

const ROUNDS = 20;
/** Longer than idle connections are kept open. */
const SETTLE_MS = 8000;
/** A deletion keeps what the app has saved. */
const savedData = /^user-data\/app-databases\//;

export default function measureLeaks(): Promise<BenchmarkResult> {
  return inTemporaryFolder(async (folder) => {
    const [home, temporary] = [join(folder, 'home'), join(folder, 'tmp')];
    mkdirSync(temporary);
    let author: ScriptedAuthor;
    const model = await startModelServer({ slices: 'events', turns: (one) => author.answer(one) });
    Object.assign(process.env, inspectorEnv, {
      TMPDIR: temporary,
    });
    const desktop = await openScriptedChat(model, home);
    const inspector = await attachInspector(desktop);
    try {
      const states: State[] = [];
      const appIds: string[] = [];
      for (let round = 1; round <= ROUNDS; round++) {
        const trial = trialOf(round);
        author = new ScriptedAuthor(trial, '');
        await trial.road.ask(desktop, `${trial.wish.request} (round ${round})`);
        await deleteOpenApp(desktop, author.appId);
        appIds.push(author.appId);
        if (round === 2 || round === ROUNDS)
          states.push(await readState(desktop, inspector, temporary));
      }
      return report(states as [State, State], findTraces(home, appIds));
    } finally {
      inspector.close();
      await desktop.close();
      await model.close();
    }
  });
}

function trialOf(round: number): Trial {
  const [wish, clean] = [wishes[0], faults.find(({ clue }) => !clue)];
  const road = roads[round % roads.length];
  if (!road || !wish || !clean) throw new Error('there is nothing to create');
  // The fault's key is part of the app's id.
  return { road, wish, fault: { ...clean, key: `round${round}` } };
}

async function deleteOpenApp(desktop: OpenDesktop, appId: string): Promise<void> {
  const { shell } = desktop;
  await (await findAppPage(desktop, appId)).getByRole('heading').first().waitFor();
  const row = shell.locator(`[data-app="${appId}"]`);
  await row.click({ button: 'right' });
  await shell.getByRole('menuitem', { name: 'Delete' }).click();
  await shell.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await row.waitFor({ state: 'detached' });
}

type State = Awaited<ReturnType<typeof readState>>;

async function readState(
  { program, shell, frame }: OpenDesktop,
  inspector: Inspector,
  temporary: string,
) {
  await sleep(SETTLE_MS);
  await inspector.collectGarbage();
  const megabytes = async (kind: string) =>
    Math.round((await inspector.readNumber(`process.memoryUsage().${kind}`)) / 2 ** 20);
  return {
    'memory (MB)': await megabytes('rss'),
    'heap (MB)': await megabytes('heapUsed'),
    processes: listProcessTree(program.pid ?? 0).length,
    views: await frame.evaluate<number>("document.querySelectorAll('controlledframe').length"),
    'frames in the shell': shell.frames().length,
    listeners: await inspector.countListeners(),
    'open files and sockets': readdirSync(`/proc/${program.pid}/fd`).length,
    'temporary files': readdirSync(temporary).length,
  };
}

/** The outermost files and folders that are named after one of the apps, with `<app>` for the name. */
function findTraces(home: string, appIds: string[]): string[] {
  const name = new RegExp(appIds.map((id) => id.split('.').at(-1)).join('|'), 'i');
  const traces = readdirSync(home, { recursive: true, encoding: 'utf8' })
    .filter((path) => name.test(path) && !savedData.test(path))
    .map((path) => `${path.slice(0, path.search(name))}<app>`);
  return [...new Set(traces)];
}

function report([second, last]: [State, State], traces: string[]): BenchmarkResult {
  const names = Object.keys(second) as (keyof State)[];
  const details = [
    ...names.map((name) => `${name}: ${second[name]} after 2, ${last[name]} after ${ROUNDS}`),
    ...traces.map((path) => `left behind: ${path}`),
  ];
  return { ratio: last['memory (MB)'] / second['memory (MB)'], goal: 1.1, details };
}
