// Lists and kills the descendants of the main process.
import { openerPids } from '@kivostrell/desktop-runtime/surfaces/open-external';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import { messageOf } from '../../contracts/message-of.ts';

/** Deepest first. Programs that we opened for the user, and their children, are left out. */
export async function collectAllChildPids(): Promise<number[]> {
  const seen = new Set([process.pid, ...openerPids]);
  const found: number[] = [];
  for (let layer = [process.pid]; layer.length > 0; ) {
    const children = new Set((await Promise.all(layer.map(listChildren))).flat());
    layer = [...children.difference(seen)];
    for (const pid of layer) seen.add(pid);
    found.push(...layer);
  }
  return found.reverse();
}

export async function sigkillAllChildren(): Promise<number> {
  return (await collectAllChildPids()).filter((pid) => sigkill(pid, `pid=${pid}`)).length;
}

/** Returns whether the process was there to be killed. */
export function sigkill(pid: number, name: string, details = ''): boolean {
  try {
    process.kill(pid, 'SIGKILL');
    console.log(`[shutdown] SIGKILL ${name}${details}`);
    return true;
  } catch (error) {
    const { code = messageOf(error) } = error as NodeJS.ErrnoException;
    if (code !== 'ESRCH') console.warn(`[shutdown] SIGKILL ${name} failed: ${code}`);
    return false;
  }
}

async function listChildren(pid: number): Promise<number[]> {
  const list = process.platform === 'win32' ? listWithWmic : listWithPgrep;
  // Both tools fail when there are no children.
  const fields = await list(pid).catch(() => []);
  return fields.map(Number).filter((child) => Number.isInteger(child) && child > 0);
}

async function listWithPgrep(pid: number): Promise<string[]> {
  const { stdout } = await systemTools.run('/usr/bin/pgrep', ['-P', `${pid}`], { timeoutMs: 1000 });
  return stdout.split('\n');
}

async function listWithWmic(pid: number): Promise<(string | undefined)[]> {
  const query = ['process', 'where', `(ParentProcessId=${pid})`, 'get', 'ProcessId', '/FORMAT:CSV'];
  const { stdout } = await systemTools.run('wmic', query, { timeoutMs: 3000 });
  const lines = stdout.split('\n').map((line) => line.trim());
  const [header = [], ...rows] = lines.filter(Boolean).map((line) => line.split(','));
  return rows.map((row) => row[header.indexOf('ProcessId')]);
}
