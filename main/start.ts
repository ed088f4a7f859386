// Starts the desktop runtime and runs the load table.
import { fileURLToPath } from 'node:url';
import { StartFailure, startDesktop } from '@kivostrell/desktop-runtime';
import { readInterFont } from '../contracts/theme/read-inter-font.ts';
import { browserLaunch } from './browser.ts';
import { getAppVersion } from './core/app-version.ts';
import { bootLog, getBootLogPath, installQuitTracing } from './core/boot-diagnostics.ts';
import { setDesktop } from './core/desktop.ts';
import { readDebugRelay } from './core/developer-instance.ts';
import { Lifecycle } from './core/lifecycle.ts';
import { isPackaged } from './core/packaged.ts';
import { getUserDataDir } from './core/paths.ts';
import { createShutdown } from './core/shutdown.ts';
import { callerOf } from './ipc/callers.ts';
import { dispatchCall, dispatchSend } from './ipc/registry.ts';
import { getWindowTheme } from './shell-window/window-theme.ts';

const desktop = startDesktop({
  launch: browserLaunch,
  name: 'KivoStrell',
  version: getAppVersion(),
  icon: fileURLToPath(new URL('../resources/icon.png', import.meta.url)),
  readFont: readInterFont,
  theme: getWindowTheme(),
  testRelayFile: process.env.KIVOSTRELL_TEST_RELAY || undefined,
  debugRelay: readDebugRelay(getUserDataDir()),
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

desktop.on('child-process-gone', ({ type, reason, exitCode }) => {
  if (type !== 'browser') return;
  bootLog(`the browser that draws the windows is gone: ${reason}, exit code ${exitCode}`, 'ERROR');
});
// Tests and the `npm run dev` watcher hold an IPC channel to this process: quit when they go away.
process.once('disconnect', () => void desktop.quit());

const [{ loadSteps, readySteps, shutdownOrder }, { connectSubsystems }] = await Promise.all([
  import('./load-table.ts'),
  import('./wiring.ts'),
]);
const lifecycle = new Lifecycle();
const shutdown = createShutdown(
  shutdownOrder.map((label) => ({
    label,
    dispose: (trigger) => lifecycle.dispose(label, trigger),
    // An update must not wait for the network.
    isForQuitOnly: label === 'analytics',
  })),
);
connectSubsystems(shutdown);
desktop.on('before-quit', shutdown.onBeforeQuit);
desktop.on('will-quit', () => lifecycle.disposeAtExit());
await lifecycle.run(loadSteps);
desktop.ready.then(
  async () => {
    const browser = desktop.defaultSession.userAgent;
    bootLog(`desktop ready after ${Math.round(process.uptime() * 1000)} ms — ${browser}`);
    await lifecycle.run(readySteps);
    console.log(
      `KivoStrell ${getAppVersion()} is running. Close its window or press Ctrl+C to quit.`,
    );
    console.log(`Log: ${getBootLogPath()}`);
  },
  (error: Error) => {
    const isHandedOver = error instanceof StartFailure && error.code === 'ALREADY_RUNNING';
    bootLog(error.message, isHandedOver ? 'INFO' : 'ERROR');
    console.error(adviseOn(error));
    process.exit(isHandedOver ? 0 : 1);
  },
);

function adviseOn(error: Error & { path?: string }): string {
  switch (error instanceof StartFailure && error.code) {
    case 'ALREADY_RUNNING':
      return 'KivoStrell is already running; its window comes to the front.';
    case 'NO_DISPLAY':
      return `${error.message} For that: ${isPackaged() ? 'kivostrell' : 'npm start --'} --headless`;
    case 'BROWSER_NOT_FOUND':
    case 'BROWSER_FAILED':
      return `KivoStrell could not start. ${error.message} KIVOSTRELL_BROWSER can name another browser.`;
    default:
      return error.path
        ? `KivoStrell could not start: it cannot use ${error.path} (${error.message}). Give it the right to write there, or name another folder with KIVOSTRELL_USER_DATA_DIR.`
        : `KivoStrell could not start. ${error.message}`;
  }
}
