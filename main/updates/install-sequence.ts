// Ends everything that could keep the program's files busy, and hands over to the installer.
import { setTimeout as sleep } from 'node:timers/promises';
import type { DownloadedUpdate, Installer } from '@kivostrell/desktop-runtime/updates/client';
import { bootLog, describeError } from '../core/boot-diagnostics.ts';
import { getDesktop } from '../core/desktop.ts';
import { sigkillAllChildren } from './descendants.ts';
import { maybeCleanShipItCache } from './mac/clean-up.ts';
import { armShipItDirectFallback } from './mac/direct-fallback.ts';
import { sigkillStaleKivoStrellProcesses } from './mac/stale-processes.ts';
import { updatePorts } from './ports.ts';

const SHUTDOWN_LIMIT_MS = 2000;
const REAP_PAUSE_MS = 500;

/** Always ends the process, even if a step fails: the program cannot run on after the shutdown. */
export async function runInstallSequence(installer: Installer, update: DownloadedUpdate) {
  // Once the browser has gone, nothing else may be keeping the event loop alive.
  const keepAlive = setInterval(() => {}, 60_000);
  console.log('[updater] install requested — graceful shutdown 2s window…');
  await attempt('awaitFullShutdown', () => updatePorts.awaitFullShutdown(SHUTDOWN_LIMIT_MS));
  // The browser holds the chats, and writes them out only on a clean shutdown.
  await attempt('shutDown', () => getDesktop().shutDown());
  await attempt('sigkillAllChildren', async () => {
    console.log(`[updater] sigkillAllChildren killed ${await sigkillAllChildren()} descendant(s)`);
    const stale = await sigkillStaleKivoStrellProcesses();
    console.log(`[updater] sigkillStaleKivoStrellProcesses killed ${stale} stale process(es)`);
    await sleep(REAP_PAUSE_MS);
  });
  await maybeCleanShipItCache();
  armShipItDirectFallback(update.version);
  try {
    installer.install(update, { relaunches: true });
  } catch (error) {
    bootLog(`v${update.version} could not be installed — ${describeError(error)}`, 'ERROR');
    await attempt('relaunch', async () => installer.relaunch());
  }
  clearInterval(keepAlive);
  process.exit(0);
}

const attempt = (name: string, step: () => Promise<void>) =>
  step().catch((error) => console.warn(`[updater] ${name} threw (continuing):`, error));
