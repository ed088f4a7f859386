// A visitor's call through the relay, against a WebSocket echo through a plain TCP proxy. Then a full
// house: 500 visitors at once. All of it stays on the loopback interface.
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ShareRegistration } from '../contracts/ipc/share.ts';
import { endProgram } from '../testing/desktop-driver.ts';
import { type Visitor, visit } from '../testing/share-visitor.ts';
import { type BenchmarkResult, compare } from './compare.ts';
import { inTemporaryFolder } from './sample-app.ts';

const callsPerRound = 500;
const visitorCount = 500;
const writesPerVisitor = 20;
const timeLimitMs = 60_000;

export default function measure(): Promise<BenchmarkResult> {
  return inTemporaryFolder(async (folder) => {
    const children: ChildProcess[] = [];
    async function start<Ready>(role: string, argument: unknown = '') {
      const child = fork(new URL('share/processes.ts', import.meta.url), [role, String(argument)], {
        env: { PATH: process.env.PATH, KIVOSTRELL_USER_DATA_DIR: folder },
        stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      });
      children.push(child);
      return { child, ready: await nextMessage<Ready>(child) };
    }
    try {
      const relay = await start('relay');
      const { child: host, ready: share } = await start<ShareRegistration>('host', relay.ready);
      const proxy = await start('proxy', (await start('echo')).ready);
      const echoLink = { lan: null, wan: `http://127.0.0.1:${proxy.ready}/` };
      const [ours, plain] = [await visit(share), await visit({ ...share, link: echoLink })];
      await ours.call('storage.set', { key: 'timer', value: { minutes: 25 } });
      const { ratio, details } = await compare(
        () => timeCalls(ours),
        () => timeCalls(plain),
        'µs per call',
      );
      ours.socket.close();
      await ours.closed;
      return { ratio, goal: 2, details: [...details, ...(await holdFullHouse(share, host))] };
    } finally {
      await Promise.all(children.map(endProgram));
    }
  });
}

async function nextMessage<T>(child: ChildProcess): Promise<T> {
  const [message] = await once(child, 'message', { signal: AbortSignal.timeout(timeLimitMs) });
  return message;
}

function withinTimeLimit(work: Promise<unknown>): Promise<unknown> {
  return Promise.race([work, sleep(timeLimitMs, undefined, { ref: false })]);
}

async function timeCalls(visitor: Visitor): Promise<number> {
  const startedAt = performance.now();
  let answered = 0;
  const callAll = async () => {
    for (; answered < callsPerRound; answered++) {
      const { error } = await visitor.call('storage.get', { key: 'timer' });
      if (error) throw new Error(error.message);
    }
  };
  await withinTimeLimit(callAll());
  if (answered < callsPerRound) throw new Error('A call got no answer.');
  return ((performance.now() - startedAt) * 1000) / callsPerRound;
}

/** Every visitor writes values and reads them back, as fast as the answers come. */
async function holdFullHouse(share: ShareRegistration, host: ChildProcess): Promise<string[]> {
  const readLongestBlockMs = () => {
    host.send('read');
    return nextMessage<number>(host);
  };
  await readLongestBlockMs();
  const startedAt = performance.now();
  const visitors = await Promise.all(Array.from({ length: visitorCount }, () => visit(share)));
  let rightAnswers = 0;
  const work = visitors.map(async ({ call }, index) => {
    for (let count = 0; count < writesPerVisitor; count++) {
      const value = `${index}:${count}`;
      if (!(await call('storage.set', { key: 'k', value })).error) rightAnswers++;
      if ((await call('storage.get', { key: 'k' })).result === value) rightAnswers++;
    }
  });
  await withinTimeLimit(Promise.all(work));
  const seconds = (performance.now() - startedAt) / 1000;
  const calls = visitorCount * writesPerVisitor * 2;
  if (rightAnswers < calls) throw new Error(`${calls - rightAnswers} answers were lost or wrong.`);
  const blockMs = await readLongestBlockMs();
  const oneMore = await visit(share).then(
    () => 'admitted',
    () => 'refused',
  );
  return [
    `${visitorCount} visitors: ${rightAnswers} of ${calls} calls answered in ${seconds.toFixed(1)} s`,
    `longest block of the host's event loop: ${blockMs.toFixed(1)} ms (goal 50)`,
    `one more visitor: socket ${oneMore}, page ${(await fetch(share.link.wan)).status}`,
  ];
}
