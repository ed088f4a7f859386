import type { Disposer } from '../core/shutdown.ts';
import { getAppDatabases } from './app-databases.ts';
import { registerHostServicesIPC } from './register.ts';

export { ensureLibsLoaded as loadSharedLibraries } from './shared-libraries.ts';

export function start(): Disposer {
  registerHostServicesIPC();
  return () => getAppDatabases().dispose();
}
