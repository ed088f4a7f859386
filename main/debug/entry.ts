import type { DebugProvider, EngineOptions } from '@kivostrell/kivoagent';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { isUnattended } from '../app-access/unattended.ts';
import type { CreateViewCompanion } from '../app-views/companion.ts';
import { getFlags } from '../core/flags.ts';
import { lazy } from '../core/lazy.ts';
import { getMainWindow } from '../core/main-window.ts';
import type { Disposer } from '../core/shutdown.ts';
import { pushToShell } from '../ipc/push.ts';
import { handleOrReject, registerOnFirstUse } from '../ipc/registry.ts';
import { getLogFacade } from '../logs/services.ts';
import type { DebugCaller } from './audit.ts';
import { DebugTrigger } from './auto-trigger.ts';

export { buildDebugHooks } from './page/hooks.ts';

const channels = lazy(() => import('./channels.ts'));

export function start(): void {
  registerOnFirstUse(['debug'], async () => (await channels.load()).registerDebugIPC());
}

export async function removeExpiredRuns(): Promise<void> {
  (await import('./runs.ts')).pruneExpiredRuns();
}

export function startAutoTrigger(): Disposer {
  const log = getLogFacade();
  const trigger = new DebugTrigger(log.getRepairQueue(), (payload) => {
    // The listener is in the chat's own frame if the chat has one.
    pushToShell('kivo:debug-trigger', payload);
    return getMainWindow() !== undefined;
  });
  handleOrReject('repair:mark-completed', (_appId, signature, outcome) => {
    trigger.complete(signature, outcome);
    return { ok: true };
  });
  return log.registerErrorObserver((fold) => {
    // The main chat's errors are logged under an app id, but it is no app and can't be repaired.
    if (getFlags().RUNTIME_MONITOR && fold.app_id !== MAIN_CHAT_APP_ID) trigger.observe(fold);
  });
}

/** For the CLI bridge. */
export const runDebugCheck = async (appId: string, options: object, caller: DebugCaller) =>
  (await channels.load()).runDebugCheck(appId, options, caller);

export const runDebugInspect = async (appId: string, options: object, caller: DebugCaller) =>
  (await channels.load()).runDebugInspect(appId, options, caller);

/** Keeps a view from being hibernated while the agent operates it. */
export const createViewCompanion: CreateViewCompanion = ({ appId }) => ({
  isBusy: () => isUnattended(appId),
});

/** The engine's calls are neither rate-limited nor audited. */
export async function createDebugProvider(): Promise<Pick<EngineOptions, 'debugProvider'>> {
  const { check, preview, inspect, doc, simulate, fetchRef } = await import('./operations.ts');
  const capabilities = [
    'check',
    'inspect',
    'simulate',
    'preview',
    'doc',
    'fetch_ref',
    'session',
    'baseline',
  ];
  const provider = { version: 1, capabilities, check, preview, inspect, doc, simulate, fetchRef };
  // The engine passes the model's JSON on unchecked; each operation validates its request.
  return { debugProvider: provider as DebugProvider };
}
