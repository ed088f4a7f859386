// Requests through the whole desktop, by the app builder and by the main chat: five apps with the
// faults that break a load, and more with quiet ones that only show in use. Then edits of apps that
// hold data. `WISHES=chat/table` picks trials by a pattern.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { messageOf } from '../contracts/message-of.ts';
import { findAppPage } from '../testing/app-views.ts';
import { type OpenDesktop, openDesktop } from '../testing/desktop-driver.ts';
import { startModelServer } from '../testing/model-server.ts';
import { openScriptedChat } from '../testing/scripted-chat.ts';
import type { BenchmarkResult } from './compare.ts';
import { type EditOutcome, editableWishes, runEdit } from './wishes/edits.ts';
import { faults, quietFaultsOf } from './wishes/faults.ts';
import { quietWishes } from './wishes/quiet-wishes.ts';
import { roads } from './wishes/roads.ts';
import { ScriptedAuthor, type Trial } from './wishes/scripted-author.ts';
import { until } from './wishes/use-page.ts';
import { HUB_ADDRESS, wishes } from './wishes/wishes.ts';

interface Outcome {
  name: string;
  saidDone: boolean;
  /** Why the user has no working app. */
  problem: string | undefined;
  isFaulty: boolean;
  /** What the desktop sent back although nothing was wrong, or without naming the fault. */
  falseAlarm: string | undefined;
}

const DESKTOPS = Number(process.env.DESKTOPS ?? 4);

const nameOf = ({ road, wish, fault }: Trial) => `${road.key}/${wish.key}/${fault.key}`;

export default async function measureWishes(): Promise<BenchmarkResult> {
  const wanted = new RegExp(process.env.WISHES ?? '');
  const queue = roads
    .flatMap((road) => [
      ...wishes.flatMap((wish) => faults.map((fault) => ({ road, wish, fault }))),
      ...quietWishes.flatMap((wish) => quietFaultsOf(wish).map((fault) => ({ road, wish, fault }))),
    ])
    .filter((trial) => wanted.test(nameOf(trial)));
  const workers = Array.from({ length: Math.min(DESKTOPS, queue.length) }, () => work(queue));
  const outcomes = (await Promise.all(workers)).flat();
  return report(outcomes, await runEdits(wanted));
}

async function runEdits(wanted: RegExp): Promise<EditOutcome[]> {
  const queue = editableWishes.filter(({ key }) => wanted.test(`edit/${key}`));
  if (queue.length === 0) return [];
  const desktop = await openDesktop();
  const outcomes: EditOutcome[] = [];
  try {
    for (const wish of queue) outcomes.push(await runEdit(desktop, wish));
    return outcomes;
  } finally {
    await desktop.close();
  }
}

function report(outcomes: Outcome[], edits: EditOutcome[]): BenchmarkResult {
  const faulty = outcomes.filter(({ isFaulty }) => isFaulty);
  const broken = outcomes.filter(({ problem }) => problem);
  const alarms = [...outcomes, ...edits].flatMap(({ name, falseAlarm }) =>
    falseAlarm ? [`${name} was told: ${falseAlarm.slice(0, 500)}`] : [],
  );
  const changes = edits.flatMap(({ name, changedData }) =>
    changedData ? [`${name} changed the user's data: ${changedData.slice(0, 500)}`] : [],
  );
  const calledDone = broken.filter(({ saidDone }) => saidDone).length;
  const details = [
    ...broken.map(
      ({ name, saidDone, problem }) => `${name}${saidDone ? ' (done)' : ''}: ${problem}`,
    ),
    ...alarms,
    ...changes,
    `painted and working: ${outcomes.length - broken.length} of ${outcomes.length}`,
    `broken apps called done: ${calledDone} of ${faulty.length} (goal: at most 1 in 10)`,
    `working apps sent back: ${alarms.length} of ${outcomes.length - faulty.length + edits.length} (goal 0)`,
    `edits that changed the user's data: ${changes.length} of ${edits.length} (goal 0)`,
  ];
  const failures = broken.length + alarms.length + changes.length;
  return { ratio: 1 - failures / (outcomes.length + edits.length), goal: 1, details };
}

/** Takes trials until none is left. Each gets a new desktop, so that none depends on another. */
async function work(queue: Trial[]): Promise<Outcome[]> {
  const outcomes: Outcome[] = [];
  const hub = await startLampHub();
  let author: ScriptedAuthor;
  const model = await startModelServer({ slices: 'events', turns: (one) => author.answer(one) });
  try {
    for (let trial = queue.shift(); trial; trial = queue.shift()) {
      const desktop = await openScriptedChat(model);
      author = new ScriptedAuthor(trial, hub.address);
      const outcome = await runTrial(desktop, trial, author, hub.address).finally(desktop.close);
      outcomes.push(outcome);
      const { name, saidDone, problem = 'works', falseAlarm = '' } = outcome;
      console.error(`${name}${saidDone ? ' (done)' : ''}: ${problem} ${falseAlarm.slice(0, 300)}`);
    }
    return outcomes;
  } finally {
    await model.close();
    hub.close();
  }
}

async function runTrial(
  desktop: OpenDesktop,
  trial: Trial,
  author: ScriptedAuthor,
  hubAddress: string,
): Promise<Outcome> {
  const { road, wish, fault } = trial;
  const name = nameOf(trial);
  let saidDone = false;
  let problem: string | undefined;
  try {
    await road.ask(desktop, wish.request.replace(HUB_ADDRESS, hubAddress));
    saidDone = true;
    if (fault.clue && !author.isRepaired) throw new Error('the model was not told of its fault');
    await untilShown(desktop, author.appId);
    const page = await findAppPage(desktop, author.appId);
    await until(page, "performance.getEntriesByName('first-contentful-paint').length");
    await wish.use(page, desktop);
  } catch (error) {
    problem = messageOf(error).split('\n').slice(0, 3).join(' ');
  }
  const screenshots = process.env.KIVOSTRELL_SCREENSHOTS;
  if (screenshots) await desktop.screenshot(join(screenshots, `${name.replaceAll('/', '-')}.png`));
  const isFaulty = fault.key !== 'clean';
  return { name, saidDone, problem, isFaulty, falseAlarm: author.falseAlarms[0] };
}

/** The shell replaces the self-test's headless page with one of its own, which has a revision. */
function untilShown({ shell }: OpenDesktop, appId: string): Promise<void> {
  const isShown = `(state) => state?.appRevision && state.mainActiveAppId === '${appId}'`;
  return until(shell, `desktopAPI.appViewGetSurfaceState('${appId}').then(${isShown})`);
}

/** The local API of the fifth app. It sends no CORS headers. */
async function startLampHub() {
  const lamps = new Map([
    ['Hall', true],
    ['Desk', false],
  ]);
  const server = createServer(async (request, response) => {
    if (request.method === 'PUT') {
      const { name, isOn } = (await json(request)) as { name: string; isOn: boolean };
      lamps.set(name, isOn);
    }
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify([...lamps].map(([name, isOn]) => ({ name, isOn }))));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  return { address: `http://127.0.0.1:${port}`, close: () => server.close() };
}
