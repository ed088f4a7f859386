import type {} from '../../contracts/ipc/agent-host.ts';
import { lazy } from '../core/lazy.ts';
import { receive, registerOnFirstUse } from '../ipc/registry.ts';
import { removeTranscripts } from './transcripts.ts';

const host = lazy(async () => (await import('./agent-host.ts')).setupAgentHost());

/** The host needs no disposer: its runs end with the engine. */
export function start(): void {
  registerOnFirstUse(['kivostrell.agent'], async () => {
    const agentHost = await host.load();
    receive('kivostrell.agent', (caller, frame) => agentHost.receive(caller, frame), [
      'shell',
      'app',
    ]);
  });
}

/** For an app that is being deleted. */
export async function removeAgentSessions(appId: string): Promise<void> {
  await host.current?.closeSessions(appId);
  await removeTranscripts(appId);
}
