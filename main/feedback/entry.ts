import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { getUserDataDir } from '../core/paths.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';

export function start(): void {
  registerOnFirstUse(['feedback'], async () =>
    (await import('./channels.ts')).registerFeedbackUploadIPC(),
  );
}

/**
 * Has Node write a report to the logs folder when the main process dies of a fatal error. The
 * browser writes dumps of its own processes to the desktop's `crashFolder`. Neither is uploaded,
 * except in a feedback bundle.
 */
export function installCrashReporter(): void {
  const directory = join(getUserDataDir(), 'logs');
  mkdirSync(directory, { recursive: true });
  Object.assign(process.report, {
    directory,
    filename: 'main-lifecycle-crash.txt',
    // The environment may hold API keys.
    excludeEnv: true,
    excludeNetwork: true,
    reportOnFatalError: true,
  });
}
