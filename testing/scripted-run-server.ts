// The real authoring server plus two routes with which a test plays the producer of a run.
import { startTree } from '@kivostrell/node-kit/process-tree';
import { createLedger, transitionGate } from '../contracts/authoring/delivery-ledger.ts';
import { createApp } from '../sdk-iframe/app.ts';
import { readServerConfig } from '../sdk-iframe/server/config.ts';
import { createServerContext } from '../sdk-iframe/server/context.ts';
import { runServer } from '../sdk-iframe/server/lifecycle.ts';

const appId = 'app.local.demo';
const context = createServerContext(readServerConfig(process.env));
const { streams, registry, ledgers } = context;

const app = createApp(context)
  .post('/test/:runId/start', (c) => {
    const runId = c.req.param('runId');
    const { stream, isNew } = streams.start(runId, { appId, runtimeMode: 'cli' });
    if (!isNew) return stream.subscribe();
    const { abortController, cleanup } = registry.createRunController(appId, undefined, runId);
    abortController.signal.onabort = () => {
      stream.append('cli_done', { isError: true, resultText: abortController.signal.reason });
      cleanup();
    };
    registry.activeOrchestratorInputs.set(runId, (text) => text !== 'too late');
    const ledger = createLedger({ runId, appId });
    const { transition } = transitionGate(ledger, { gate: 'validate', state: 'passed' });
    if (transition) ledgers.appendTransition(appId, runId, transition);
    registry.activeLedgers.set(runId, ledger);
    return stream.subscribe();
  })
  .post('/test/:runId/emit', async (c) => {
    const { event, data } = await c.req.json();
    streams.get(c.req.param('runId'))?.append(event, data);
    return c.json({});
  })
  .post('/test/child', (c) => {
    const script = "process.on('SIGTERM', () => {}); setTimeout(() => {}, 60_000)";
    return c.json(startTree(process.execPath, ['-e', script], { env: process.env }).pid);
  });

await runServer(context, app);
