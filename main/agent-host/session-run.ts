// Runs one message of an app's agent session on the engine.
import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentHostOptions } from '@kivostrell/agent-sdk/host';
import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import { resolveActiveDir } from '../app-home/app-layout.ts';
import { isBrowserApp } from '../browser-provider/entry.ts';
import { RateLimit } from '../core/rate-limit.ts';
import { whenKivoAgentEngineReady } from '../engine-bridge/engine-bridge.ts';
import { getAppAgentDir, getKivoAgentWorkspaceDir } from '../engine-bridge/engine-folders.ts';
import { recordRunEndedToLedger } from '../engine-bridge/runs/run-ledger.ts';
import { relocateUploadedFiles } from '../engine-bridge/uploads/relocate-uploads.ts';
import { callModelForApp } from '../runtime/app-inference.ts';
import { resolveInstalledAppAgentContext } from './app-context.ts';

type Run = AgentHostOptions['run'];

/** As for single turns through the bridge. */
const pageTurns = new RateLimit(30, 60_000);
/** The engine may be starting or changing its model. Without a model it never comes. */
const engineWaitMs = 15_000;

/** What an app's own page asks counts against the app's budgets; what the user asks does not. */
export const runSession: Run = (session, request) =>
  session.owner === 'app' ? runForPage(session, request) : run(session, request);

const runForPage: Run = async function* (session, request) {
  const { appId } = session;
  if (!pageTurns.allows(appId)) throw new Error('RATE_LIMITED: At most 30 turns a minute');
  const admitted = Promise.withResolvers<void>();
  const ended = Promise.withResolvers<void>();
  const call = { appId, prompt: request.text, systemContext: request.systemPrompt };
  const metered = callModelForApp(call, () => {
    admitted.resolve();
    return ended.promise;
  }).catch((error) => {
    throw error instanceof BridgeError ? new Error(`${error.code}: ${error.message}`) : error;
  });
  await Promise.race([admitted.promise, metered]);
  try {
    yield* run(session, request);
  } finally {
    ended.resolve();
  }
};

const run: Run = async function* (session, request) {
  const { appId, name: sessionId } = session;
  const { text, images, systemPrompt, hasUploads, ...rest } = request;
  const engine = await Promise.race([
    whenKivoAgentEngineReady(),
    sleep(engineWaitMs, undefined, { signal: rest.signal, ref: false }),
  ]);
  if (!engine) throw new Error('NO_MODEL: connect a model in the settings first');

  const appDir = resolveActiveDir(appId);
  const message = hasUploads ? await relocateUploadedFiles(text, getAppAgentDir(appId)) : text;
  const textBlocks = message.trim() ? [{ type: 'text' as const, text: message }] : [];
  const context = await resolveInstalledAppAgentContext(appId, appDir);
  const events = engine.run({
    ...rest,
    message: images.length > 0 ? [...textBlocks, ...images] : message,
    appId,
    sessionId,
    // Also for the shell's panel: the app writes this agent's prompt and its tools' results, so
    // the agent must not get the terminal, the user's files or the tools of other apps.
    op: 'app-chat',
    appDir,
    workspaceDir: getKivoAgentWorkspaceDir(),
    appAgentInstructions: [context, systemPrompt].filter(Boolean).join('\n\n'),
    // The author of another app is a stranger.
    ...(!(isBrowserApp(appId) && session.owner === 'shell') && { heldText: ['outside'] }),
  });
  for await (const event of events) {
    if (event.type === 'run_ended') recordRunEndedToLedger(event, { appId });
    yield event;
  }
};
