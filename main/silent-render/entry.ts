import type { SilentRenderResult } from '../../contracts/ipc/silent-render.ts';
import { lazy } from '../core/lazy.ts';
import type { Disposer } from '../core/shutdown.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';

const renderer = lazy(() => import('./silent-render.ts'));

export function start(): Disposer {
  registerOnFirstUse(['silent-render'], async () =>
    (await renderer.load()).registerSilentRenderIPC(),
  );
  return () => renderer.current?.disposeSilentRender();
}

/** Whatever goes wrong in the page is reported in the result. Needs an open window. */
export async function renderAppSilently(
  appId: string,
  timeoutMs?: number,
): Promise<SilentRenderResult> {
  return (await renderer.load()).renderAppSilently(appId, timeoutMs);
}
