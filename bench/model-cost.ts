// What the app builder costs: a scripted creation and three edits on the whole desktop, with a
// provider that caches what is marked. Each run is a conversation of its own.
import { readRunEvents } from '../contracts/authoring/run-events.ts';
import { bearerHeader, type ServerAccess } from '../contracts/authoring/server-routes.ts';
import { editPage, runRequest } from '../testing/authoring-script.ts';
import { openDesktop } from '../testing/desktop-driver.ts';
import { type ModelTurn, startModelServer } from '../testing/model-server.ts';
import { PromptCache } from '../testing/prompt-cache.ts';
import type { BenchmarkResult } from './compare.ts';
import { filesOf, wishes } from './wishes/wishes.ts';

const appId = 'app.local.bench-cost';
const goal = 0.3;

export default async function measureModelCost(): Promise<BenchmarkResult> {
  const wish = wishes.find(({ key }) => key === 'letter');
  if (!wish) throw new Error('the sample app is gone');
  const files = Object.entries(filesOf(wish, appId, ''));
  const create: ModelTurn[] = [
    {
      tools: files.map(([file_path, content]) => ({
        name: 'Write',
        input: { file_path, content },
      })),
    },
    { text: 'Your letter pad is ready.' },
  ];
  const titles = ['<title>', '<title>My ', '<title>My own ', '<title>All my own '];
  const edits = titles.slice(1).map((title, at) => editPage(titles[at] ?? '', title));

  const desktop = await openDesktop();
  const cache = new PromptCache();
  const details: string[] = [];
  try {
    const server = (await desktop.call('ensureSdkIframeServer')) as ServerAccess;
    for (const [index, turns] of [create, ...edits].entries()) {
      const { sentTokens, billedTokens } = cache;
      const requests = await run(server, turns, index === 0 ? wish.request : 'Change the title');
      for (const { body } of requests) cache.take(body);
      details.push(
        `${index === 0 ? 'creation' : `edit ${index}`}: ${requests.length} requests, ${share(cache.billedTokens - billedTokens, cache.sentTokens - sentTokens)}`,
      );
    }
  } finally {
    await desktop.close();
  }
  details.push(`together: ${share(cache.billedTokens, cache.sentTokens)}`);
  return { ratio: cache.billedTokens / cache.sentTokens, goal, details };
}

const share = (billed: number, sent: number) =>
  `${Math.round(billed)} of ${Math.round(sent)} input tokens billed in full = ${(billed / sent).toFixed(2)}`;

async function run({ url, token }: ServerAccess, turns: ModelTurn[], prompt: string) {
  const model = await startModelServer({ slices: 'events', turns });
  try {
    const response = await fetch(`${url}/api/orchestrator-create`, {
      method: 'POST',
      headers: bearerHeader(token),
      body: JSON.stringify(runRequest(model, { appId, prompt, protocol: 'anthropic' })),
    });
    for await (const { event, data } of readRunEvents(response)) {
      if (event === 'cli_done' && data.outcome !== 'delivered') throw new Error(data.resultText);
    }
    return model.requests;
  } finally {
    await model.close();
  }
}
