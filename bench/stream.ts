// The engine's time for 10,000 streamed pieces of text, against the bare model library.
import { createAnthropic } from '@ai-sdk/anthropic';
import { streamText } from 'ai';
import { openEngine } from '../testing/engine-home.ts';
import { type BenchmarkResult, compare } from './compare.ts';

const pieces = Array.from({ length: 10_000 }, (_, at) => `piece ${at} `);

export default async function measureStream(): Promise<BenchmarkResult> {
  const home = await openEngine({ turns: () => ({ text: pieces }), slices: 'events' });
  const model = createAnthropic({ baseURL: home.server.url, apiKey: 'none' })('scripted-model');
  let conversations = 0;

  const ours = async () => {
    let count = 0;
    const run = home.start('Go', { sessionId: `conversation-${conversations++}` });
    for await (const event of run) if (event.type === 'delta') count += 1;
    return count;
  };
  const plain = async () => {
    let count = 0;
    const { fullStream } = streamText({ model, prompt: 'Go', maxOutputTokens: 100 });
    for await (const part of fullStream) if (part.type === 'text-delta') count += 1;
    return count;
  };
  const timed = (work: () => Promise<number>) => async () => {
    const start = performance.now();
    const count = await work();
    if (count !== pieces.length) throw new Error(`${count} chunks arrived`);
    return performance.now() - start;
  };
  try {
    return { goal: 1.2, ...(await compare(timed(ours), timed(plain), 'ms')) };
  } finally {
    await home.close();
  }
}
