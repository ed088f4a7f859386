// Runs one message of an app's agent session on the engine.
import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentHostOptions } from '@kivostrell/agent-sdk/host';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { whenKivoAgentEngineReady } from '../engine-bridge/engine-bridge.ts';
import { getAppAgentDir, getKivoAgentWorkspaceDir } from '../engine-bridge/engine-folders.ts';
import { recordRunEndedToLedger } from '../engine-bridge/runs/run-ledger.ts';
import { relocateUploadedFiles } from '../engine-bridge/uploads/relocate-uploads.ts';
import { resolveInstalledAppAgentContext } from './app-context.ts';

/** The engine may be starting or changing its model. Without a model it never comes. */
const engineWaitMs = 15_000;

export const runSession: AgentHostOptions['run'] = async function* (session, request) {
  const { appId, name: sessionId } = session;
  const { text, images, systemPrompt, hasUploads, ...run } = request;
  const engine = await Promise.race([
    whenKivoAgentEngineReady(),
    sleep(engineWaitMs, undefined, { signal: run.signal, ref: false }),
  ]);
  if (!engine) throw new Error('NO_MODEL: connect a model in the settings first');

  const appDir = resolveAppDir(appId);
  const message = hasUploads ? await relocateUploadedFiles(text, getAppAgentDir(appId)) : text;
  const textBlocks = message.trim() ? [{ type: 'text' as const, text: message }] : [];
  const context = await resolveInstalledAppAgentContext(appId, appDir);
  const events = engine.run({
    ...run,
    message: images.length > 0 ? [...textBlocks, ...images] : message,
    appId,
    sessionId,
    // Also for the shell's panel: the app writes this agent's prompt and its tools' results, so
    // the agent must not get the terminal, the user's files or the tools of other apps.
    op: 'app-chat',
    appDir,
    workspaceDir: getKivoAgentWorkspaceDir(),
    appAgentInstructions: [context, systemPrompt].filter(Boolean).join('\n\n'),
  });
  for await (const event of events) {
    if (event.type === 'run_ended') recordRunEndedToLedger(event, { appId });
    yield event;
  }
};
