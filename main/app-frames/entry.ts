import { lazy } from '../core/lazy.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';

const content = lazy(() => import('./frame-content.ts'));

export function start(): void {
  registerOnFirstUse(['app-frame'], async () => (await import('./channels.ts')).registerChannels());
}

export const serveAppFrame = async (request: Request) =>
  (await content.load()).serveAppFrame(request);
