import { openRuntimePage, type RuntimePage } from '../../app-views/runtime-page.ts';
import { BridgeError } from '../http.ts';

export async function requireRuntimePage(appId: string): Promise<RuntimePage> {
  const runtime = await openRuntimePage(appId);
  if (runtime) return runtime;
  const message = `the page of ${appId} is not available; is the app installed?`;
  throw new BridgeError(503, `E_RUNTIME_UNAVAILABLE: ${message}`, { message });
}
