// Runs started by other parts of the main process; their events are not sent to the shell.
import type { KivoAgentEngine } from '@kivostrell/kivoagent';
import { ModelError } from '@kivostrell/kivoagent/model/errors';
import { randomSuffix } from '@kivostrell/node-kit/atomic-write';
import { MAX_EVENTS } from '../../../contracts/engine/limits.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getKivoAgentWorkspaceDir, getRunDir } from '../engine-folders.ts';
import { recordRunEndedToLedger } from './run-ledger.ts';
import { runWithUndo } from './run-with-undo.ts';

interface AppChatRequest {
  appId: string;
  message: string;
  systemContext?: string;
  appData?: Record<string, unknown>;
}

interface AppChatResponse {
  text: string;
  usage?: { inputTokens: number; outputTokens: number };
}

/** One turn of an installed app's own chat. Throws if the run failed without producing text. */
export async function runAppChat(
  engine: KivoAgentEngine | undefined,
  request: AppChatRequest,
): Promise<AppChatResponse> {
  if (!engine) throw new Error('KivoAgent engine not running');
  const response: AppChatResponse = { text: '' };
  let failure: ModelError | undefined;
  const events = engine.run({
    ...request,
    op: 'app-chat',
    appDir: getRunDir(request.appId),
    workspaceDir: getKivoAgentWorkspaceDir(),
  });
  for await (const event of events) {
    if (event.type === 'delta') response.text += event.text;
    else if (event.type === 'error') failure = new ModelError(event.code, event.error);
    else if (event.type === 'run_ended') recordRunEndedToLedger(event, { appId: request.appId });
    else if (event.type === 'usage_update') {
      response.usage = { inputTokens: event.inputTokens, outputTokens: event.outputTokens };
    }
  }
  if (!response.text && failure) throw failure;
  return response;
}

interface AppUpdateRequest {
  appId: string;
  message: string;
  runId?: string;
}

interface AppUpdateResult {
  ok: boolean;
  text: string;
  /** Set only if the run failed. */
  error?: string;
}

/** Updates an installed app on behalf of the desktop; a failed run is rolled back. */
export async function runAppUpdate(
  engine: KivoAgentEngine | undefined,
  { appId, message, runId = `console_update_${Date.now()}_${randomSuffix()}` }: AppUpdateRequest,
): Promise<AppUpdateResult> {
  if (!engine) throw new Error('KivoAgent engine not running');
  const stop = new AbortController();
  let text = '';
  let count = 0;
  let hasEnded = false;
  let hasFailed = false;
  let error: string | undefined;
  try {
    for await (const event of runWithUndo(engine, { appId, message, op: 'update', runId }, stop)) {
      count += 1;
      if (event.type === 'delta') text += event.text;
      if (event.type === 'error' && !event.recoverable) {
        hasFailed = true;
        text += `\n${event.error}`;
      }
      if (event.type === 'run_ended') {
        hasEnded = event.reason !== 'aborted';
      } else if (count >= MAX_EVENTS) {
        stop.abort();
        text += '\n处理内容太长，已自动停止。';
        break;
      }
    }
  } catch (thrown) {
    error = messageOf(thrown) || 'Update failed';
  }
  const result = { ok: hasEnded && !hasFailed, text: text.trim() };
  return error === undefined ? result : { ...result, error };
}
