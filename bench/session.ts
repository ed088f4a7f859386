// The engine's memory after 1,000 turns of 2 KB in one conversation, against that after turn 100.
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { openEngine } from '../testing/engine-home.ts';
import type { BenchmarkResult } from './compare.ts';

export default async function measureSession(): Promise<BenchmarkResult> {
  setFlagsFromString('--expose-gc');
  const collectGarbage: () => void = runInNewContext('gc');
  const usedMegabytes = () => {
    collectGarbage();
    collectGarbage();
    const { heapUsed, external } = process.memoryUsage();
    return (heapUsed + external) / 1_000_000;
  };
  const answer = { text: ['a'.repeat(1_000)] };
  const home = await openEngine(
    { turns: () => answer, slices: 'events' },
    { maxContextTokens: 32_000 },
  );
  try {
    const used: number[] = [];
    for (let turn = 1; turn <= 1_000; turn++) {
      await home.say(`Turn ${turn}: ${'q'.repeat(1_000)}`);
      // The scripted provider's request log must not count as engine memory.
      home.server.requests.length = 0;
      if (turn === 100 || turn === 1_000) used.push(usedMegabytes());
    }
    const [early = 0, late = 0] = used;
    const details = [
      `after turn 100 ${early.toFixed(1)} MB, after turn 1,000 ${late.toFixed(1)} MB`,
    ];
    return { goal: 1.2, ratio: late / early, details };
  } finally {
    await home.close();
  }
}
