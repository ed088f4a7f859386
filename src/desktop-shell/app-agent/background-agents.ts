// Starts an app's agent when a task reaches it, whether or not the app is open.
import type { A2AMessageEnvelope } from '../../../contracts/a2a/records.ts';
import { listA2APending, subscribeA2AEvents } from '../a2a/a2a-client.ts';

export function startBackgroundAgents(): void {
  subscribeA2AEvents((event) => event.type === 'message' && void wake(event.envelope));
  listA2APending().then(
    (pending) => pending.forEach(wake),
    (error) => console.warn('[app-agent] pending tasks could not be read:', error),
  );
}

async function wake({ to }: A2AMessageEnvelope): Promise<void> {
  if (to.kind !== 'app' || !to.appId) return;
  (await import('./app-agent-runtime.ts')).getAppAgentRuntime(to.appId);
}
