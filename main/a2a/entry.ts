import type { EngineOptions } from '@kivostrell/kivoagent';
import { registerOnFirstUse } from '../ipc/registry.ts';
import { createA2ADelegateHandler } from './a2a-delegate-handler.ts';

const loadService = async () => (await import('./a2a-service.ts')).getA2AService();

export function start(): void {
  registerOnFirstUse(['a2a'], async () => (await import('./a2a-ipc.ts')).registerA2AIpc());
}

export const endAppTasks = async (appId: string) => (await loadService()).endTasksOf(appId);

export const createDelegateProvider = (): Partial<EngineOptions> => ({
  a2aDelegateHandler: createA2ADelegateHandler(loadService),
});
