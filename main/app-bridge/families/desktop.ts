import { availableParallelism, freemem, loadavg, totalmem, uptime } from 'node:os';
import { clipboardActions, systemActions } from '../../../contracts/app-bridge/actions/desktop.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import { toEngineLocale } from '../../../contracts/locales.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getDesktop } from '../../core/desktop.ts';
import { readMainWindowLocale } from '../../core/page-locale.ts';
import { writeClipboardPayload } from '../../host-services/clipboard.ts';
import { getThemeMode } from '../../shell-window/window-theme.ts';
import { defineFamily } from '../family.ts';

export const systemFamily = defineFamily(systemActions, {
  'system.getLocale': async () => toEngineLocale(await readMainWindowLocale()),
  'system.getThemeMode': getThemeMode,
  'host.desktop.metrics': () => ({
    ok: true,
    platform: process.platform,
    cpuCount: availableParallelism(),
    loadAverage: loadavg(),
    totalMemoryBytes: totalmem(),
    freeMemoryBytes: freemem(),
    uptimeSeconds: uptime(),
  }),
});

const read = async () => ({ ok: true as const, text: await getDesktop().clipboard.readText() });

const write = (payload: unknown) =>
  writeClipboardPayload(payload).catch((error) => {
    const message = messageOf(error);
    throw /clipboard payload/i.test(message) ? new BridgeError('INVALID_ARGS', message) : error;
  });

export const clipboardFamily = defineFamily(clipboardActions, {
  'clipboard.read': read,
  'clipboard.write': write,
  'host.clipboard.read': read,
  'host.clipboard.write': write,
});
