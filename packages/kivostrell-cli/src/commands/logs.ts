import { followLogs } from '../../../../contracts/cli-bridge/client.ts';
import { LOG_TYPES, type LogEntry } from '../../../../contracts/cli-bridge/messages.ts';
import { isRecord } from '../../../../contracts/records.ts';
import { usageError } from '../cli-error.ts';
import type { Run } from '../command-table.ts';
import { callDesktop, notInstalled, toDesktopError } from '../desktop.ts';
import { findTargetApp } from '../target-app.ts';
import { paint, printLine, toOneLine } from '../terminal.ts';

export const logs: Run = async (args) => {
  const appId = findTargetApp(args);
  const input = {
    type: args.choice('--type', [...LOG_TYPES, 'all']),
    tail: args.wholeNumber('--tail'),
    since: args.text('--since'),
  };
  if (input.since !== undefined && Number.isNaN(Date.parse(input.since))) {
    throw usageError('--since takes an ISO time, such as 2026-01-31T09:00:00Z');
  }
  if (args.has('--follow')) {
    if (Object.values(input).some((value) => value !== undefined)) {
      throw usageError('--follow shows only new events, and takes no --type, --tail or --since');
    }
    await follow(appId, args.has('--json'));
    return undefined;
  }
  const data = await callDesktop('logs', { appId, input });
  // Otherwise a mistyped id would look like an app without errors.
  if (data.count === 0 && !(await callDesktop('appInfo', { appId })).installed)
    throw notInstalled(appId);
  const lines = data.entries.map(({ source, ...entry }) =>
    formatEntry(data.type === 'all' ? String(source) : data.type, entry),
  );
  return { data, text: lines.join('\n') || `No log entries for ${appId}.` };
};

async function follow(appId: string, printsJson: boolean): Promise<void> {
  const { installed } = await callDesktop('appInfo', { appId });
  const subject = installed ? appId : `${appId}, which is not installed yet`;
  const ended = await followLogs({ appId }, ({ event, data }) => {
    if (event === 'ping') return;
    if (printsJson) printLine(JSON.stringify({ event, data }));
    else if (event === 'hello') process.stderr.write(`Following ${subject}. Ctrl+C stops.\n`);
    else printLine(formatEntry(event, data));
  });
  if (!ended.ok) throw toDesktopError(ended);
}

/** Bookkeeping, which only `--json` shows. */
const unprintedFields = new Set([
  'ts',
  'message',
  'appId',
  'app_id',
  'app_rev',
  'schema_version',
  'seq',
  'event_id',
  'signature',
  'first_seen',
  'last_seen',
]);

function formatEntry(type: string, { sample, ...entry }: LogEntry): string {
  const fields = { ...entry, ...(isRecord(sample) && sample) };
  const details = Object.entries(fields).filter(([name]) => !unprintedFields.has(name));
  return [
    paint('gray', toOneLine(String(entry.ts ?? new Date().toISOString()))),
    paint(type.startsWith('runtime-error') ? 'red' : 'yellow', type),
    toOneLine(String(fields.message ?? '')),
    paint('gray', toOneLine(JSON.stringify(Object.fromEntries(details)))),
  ]
    .filter(Boolean)
    .join(' ');
}
