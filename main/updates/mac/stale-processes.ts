// Processes that earlier launches left behind are not our descendants, but still hold the bundle.
import { posix } from 'node:path';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import { messageOf } from '../../../contracts/message-of.ts';
import { getUserDataDir } from '../../core/paths.ts';
import { sigkill } from '../descendants.ts';
import { getAppBundlePath, isMacPackagedApp } from '../installation.ts';

const COLUMNS = 'pid=,ppid=,command=';
const COMMAND_PREVIEW_LENGTH = 160;

interface ProcessSnapshotRow {
  pid: number;
  ppid: number;
  command: string;
}

export async function sigkillStaleKivoStrellProcesses(): Promise<number> {
  const bundle = isMacPackagedApp() && getAppBundlePath();
  if (!bundle) return 0;
  const isStale = (row: ProcessSnapshotRow) => isStaleKivoStrellProcess(row, bundle);
  let count = 0;
  for (const { pid } of (await collectProcessSnapshot()).filter(isStale)) {
    // The id may have gone to another program since the list was taken.
    const row = await readSingleProcessSnapshot(pid);
    if (!row || !isStale(row)) {
      console.log(`[shutdown] stale KivoStrell pid=${pid} changed before SIGKILL; skipping`);
      continue;
    }
    const more = row.command.length > COMMAND_PREVIEW_LENGTH ? '...' : '';
    const details = ` ppid=${row.ppid} command=${row.command.slice(0, COMMAND_PREVIEW_LENGTH)}${more}`;
    if (sigkill(pid, `stale KivoStrell pid=${pid}`, details)) count++;
  }
  return count;
}

function isStaleKivoStrellProcess({ pid, command }: ProcessSnapshotRow, bundle: string): boolean {
  const userData = getUserDataDir();
  if (pid === process.pid || !posix.isAbsolute(bundle) || !posix.isAbsolute(userData)) return false;
  if (command.startsWith(`${bundle}/Contents/`)) return true;
  // Older versions ran the authoring server from the user data folder.
  const server = posix.join(userData, 'sdk-iframe', 'server.js');
  return /(^|\/)node(\s|$)/.test(command) && command.includes(server);
}

async function collectProcessSnapshot(): Promise<ProcessSnapshotRow[]> {
  return runPs(['-axo', COLUMNS], 3000, 8).catch((error) => {
    console.warn('[shutdown] process snapshot failed:', messageOf(error));
    return [];
  });
}

const readSingleProcessSnapshot = async (pid: number) =>
  (await runPs(['-p', `${pid}`, '-o', COLUMNS], 1000, 1).catch(() => []))[0];

async function runPs(args: string[], timeoutMs: number, maxOutputMiB: number) {
  const maxOutputBytes = maxOutputMiB * 1024 * 1024;
  const { stdout } = await systemTools.run('/bin/ps', args, { timeoutMs, maxOutputBytes });
  return [...stdout.matchAll(/^[ \t]*(\d+)[ \t]+(\d+)[ \t]+(\S.*)$/gm)]
    .map(([, pid, ppid, command = '']) => ({
      pid: Number(pid),
      ppid: Number(ppid),
      command: command.trim(),
    }))
    .filter(({ pid }) => pid > 0);
}
