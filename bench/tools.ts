// A tool call by the agent against the official MCP client, on the same server. The agent lives in
// the main process, so its path runs here on the desktop's own modules, from the invoke transport
// on. The same call from an app's page in a running desktop is listed too.
import { randomUUID } from 'node:crypto';
import { installService } from '../main/install/install-service.ts';
import * as mcpProxy from '../main/mcp-proxy/entry.ts';
import { openApp } from '../testing/app-views.ts';
import { openDesktop } from '../testing/desktop-driver.ts';
import { requestFor, sampleFiles, zipOf } from '../testing/sample-package.ts';
import {
  bundleReferenceServer,
  connectOfficialClient,
  installApp,
} from '../testing/tool-servers.ts';
import { type BenchmarkResult, compare } from './compare.ts';
import { inTemporaryFolder } from './sample-app.ts';

type App = Awaited<ReturnType<typeof bundleReferenceServer>>;

const callsPerRound = 500;
const args = { message: 'hello' };

export default async function measureTools(): Promise<BenchmarkResult> {
  const app = await bundleReferenceServer('everything');
  const { client, close } = await connectOfficialClient(app.files);
  const plain = () => timeCalls(() => client.callTool({ name: 'echo', arguments: args }));
  try {
    const fromPage = await compareFromPage(app, plain);
    const { ratio, details } = await compareFromAgent(app, plain);
    const pageLine = `from a page, with the browser's round trip: ${fromPage.ratio.toFixed(2)} (${fromPage.details.join(', ')})`;
    return { goal: 1.5, ratio, details: [pageLine, ...details] };
  } finally {
    await close();
  }
}

function compareFromAgent({ manifest, files }: App, plain: () => Promise<number>) {
  return inTemporaryFolder(async (folder) => {
    process.env.KIVOSTRELL_USER_DATA_DIR = folder;
    process.env.KIVOSTRELL_STAGING_ROOT = `${folder}/staging`;
    await installService.installArtifact(requestFor(zipOf(sampleFiles(manifest, files))));
    const stop = mcpProxy.start();
    const { invokeTransport } = mcpProxy.createEngineTransports();
    const { signal } = new AbortController();
    const call = async () => {
      const envelope = {
        invokeId: randomUUID(),
        toolName: `${manifest.id}.echo`,
        args,
        timestamp: 0,
      };
      return (await invokeTransport?.sendInvoke(envelope, signal))?.result;
    };
    try {
      return await compare(() => timeCalls(call), plain, 'µs');
    } finally {
      await stop('before-quit');
    }
  });
}

async function compareFromPage(app: App, plain: () => Promise<number>) {
  const desktop = await openDesktop();
  try {
    await installApp(desktop, app);
    const page = await openApp(desktop, app.manifest.id);
    const round = `(async () => {
      const start = performance.now();
      for (let index = 0; index < 100; index++) {
        (await kivostrell.callTool('echo', ${JSON.stringify(args)})).result.content[0].text;
      }
      return (performance.now() - start) * 10;
    })()`;
    return await compare(() => page.evaluate<number>(round), plain, 'µs', 7);
  } finally {
    await desktop.close();
  }
}

/** Microseconds per call. A failure would be quicker, so it must fail the benchmark. */
async function timeCalls(call: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  for (let index = 0; index < callsPerRound; index++) {
    if (!JSON.stringify(await call())?.includes('Echo: hello')) throw new Error('The call failed.');
  }
  return ((performance.now() - start) * 1000) / callsPerRound;
}
