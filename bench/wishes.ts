// Five apps through the whole desktop, by the app builder and by the main chat, each once clean and
// with six faults in the model's first answer. `WISHES=chat/table` picks trials by a pattern.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { messageOf } from '../contracts/message-of.ts';
import { findAppPage } from '../testing/app-views.ts';
import type { OpenDesktop } from '../testing/desktop-driver.ts';
import { startModelServer } from '../testing/model-server.ts';
import { openScriptedChat } from '../testing/scripted-chat.ts';
import type { BenchmarkResult } from './compare.ts';
import { faults } from './wishes/faults.ts';
import { roads } from './wishes/roads.ts';
import { ScriptedAuthor, type Trial } from './wishes/scripted-author.ts';
import { HUB_ADDRESS, until, wishes } from './wishes/wishes.ts';

interface Outcome {
  name: string;
  saidDone: boolean;
  /** Why the user has no working app. */
  problem: string | undefined;
  falseAlarms: string[];
}

const DESKTOPS = 4;

const nameOf = ({ road, wish, fault }: Trial) => `${road.key}/${wish.key}/${fault.key}`;

export default async function measureWishes(): Promise<BenchmarkResult> {
  process.env.KIVOSTRELL_SELF_TEST_WAIT_MS ??= '100';
  const wanted = new RegExp(process.env.WISHES ?? '');
  const queue = roads
    .flatMap((road) => wishes.flatMap((wish) => faults.map((fault) => ({ road, wish, fault }))))
    .filter((trial) => wanted.test(nameOf(trial)));
  const workers = Array.from({ length: Math.min(DESKTOPS, queue.length) }, () => work(queue));
  return report((await Promise.all(workers)).flat());
}

function report(outcomes: Outcome[]): BenchmarkResult {
  const broken = outcomes.filter(({ problem }) => problem);
  const alarmed = outcomes.filter(({ falseAlarms }) => falseAlarms.length > 0);
  const details = [
    ...broken.map(
      ({ name, saidDone, problem }) => `${name}${saidDone ? ' (done)' : ''}: ${problem}`,
    ),
    ...alarmed.map(({ name, falseAlarms }) => `${name} was told: ${falseAlarms[0]?.slice(0, 500)}`),
    `painted and working: ${outcomes.length - broken.length} of ${outcomes.length}`,
    `said "done" over a broken app: ${broken.filter(({ saidDone }) => saidDone).length} (goal 0)`,
    `sent back for no fault of the app: ${alarmed.length}`,
  ];
  return { ratio: 1 - broken.length / outcomes.length, goal: 1, details };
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
      outcomes.push(await runTrial(desktop, trial, author, hub.address).finally(desktop.close));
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
  return { name, saidDone, problem, falseAlarms: author.falseAlarms };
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
