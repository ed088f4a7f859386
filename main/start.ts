// The browser is started first of all; everything else loads beside it.
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { StartFailure, startDesktop } from '@kivostrell/desktop-runtime';
import { APP_CONTENT_SCHEMES } from './app-content/schemes.ts';
import { getAppVersion } from './core/app-version.ts';
import { bootLog, installQuitTracing } from './core/boot-diagnostics.ts';
import { setDesktop } from './core/desktop.ts';
import { getUserDataDir } from './core/paths.ts';
import { SHELL_SCHEME } from './core/shell-page.ts';
import { runSteps } from './core/steps.ts';
import { getWindowTheme } from './core/window-theme.ts';
import { callerOf } from './ipc/callers.ts';
import { dispatchCall, dispatchSend } from './ipc/registry.ts';

const desktop = startDesktop({
  name: 'KivoStrell',
  version: getAppVersion(),
  profileFolder: join(getUserDataDir(), 'web-profile'),
  schemes: [SHELL_SCHEME, ...APP_CONTENT_SCHEMES],
  icon: fileURLToPath(new URL('../resources/icon.png', import.meta.url)),
  theme: getWindowTheme(),
  unseen: process.argv.includes('--unseen'),
  browserPath: process.env.KIVOSTRELL_BROWSER || undefined,
  testRelayFile: process.env.KIVOSTRELL_TEST_RELAY || undefined,
  messages: {
    call: (frame, channel, args) => dispatchCall(callerOf(frame), channel, args),
    send: (frame, channel, args) => dispatchSend(callerOf(frame), channel, args),
  },
});
setDesktop(desktop);
installQuitTracing(desktop);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    bootLog(`${signal} received`, 'WARN');
    void desktop.quit();
  });
}

const { loadSteps, readySteps } = await import('./load-table.ts');
runSteps(loadSteps);
desktop.ready.then(
  () => runSteps(readySteps),
  (error: Error) => {
    const isHandedOver = error instanceof StartFailure && error.code === 'ALREADY_RUNNING';
    const hint =
      error instanceof StartFailure && error.code === 'NO_DISPLAY'
        ? ' (npm start -- --unseen)'
        : '';
    bootLog(error.message + hint, isHandedOver ? 'INFO' : 'ERROR');
    process.exit(isHandedOver ? 0 : 1);
  },
);
