// Git snapshots of a workspace, so that a repair that made the app worse can be undone.
// Everything here is best effort: without Git a run goes on without checkpoints.
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { devNull } from 'node:os';
import { join } from 'node:path';
import { runCommandCollect } from '../children/run-command.ts';

const settings = [
  'user.name=KivoStrell Authoring',
  'user.email=authoring@kivostrell.invalid',
  'commit.gpgsign=false',
  // The user's own Git settings must not run hooks, skip files or convert line ends here.
  `core.hooksPath=${devNull}`,
  'core.excludesFile=',
  'core.fsmonitor=false',
  'core.autocrlf=false',
  'core.longpaths=true',
  'gc.auto=0',
].flatMap((setting) => ['-c', setting]);

/** Returns the baseline's ref. */
export async function ensureWorkspaceGit(dir: string): Promise<string | null> {
  if (!existsSync(join(dir, '.git', 'HEAD')) && (await git(dir, 'init', '-q')) === null)
    return null;
  // The lock and the uploads belong to the run, not to a state of the app.
  const ignored = '.kivostrell/\n.mirvantel/\n.uploads/\n.kivostrell-*\n';
  await writeFile(join(dir, '.gitignore'), ignored, { flag: 'wx' }).catch(() => {});
  return gitCheckpoint(dir, 'baseline');
}

/** Null if the state could not be saved; never the ref of an older state. */
export async function gitCheckpoint(dir: string, label = ''): Promise<string | null> {
  const message = `checkpoint: ${label.slice(0, 80)}`;
  if ((await git(dir, 'add', '-A')) === null) return null;
  if ((await git(dir, 'commit', '-q', '--allow-empty', '-m', message)) === null) return null;
  return git(dir, 'rev-parse', 'HEAD');
}

/** Files that were never committed stay. */
export async function gitRevertHard(dir: string, ref: string): Promise<boolean> {
  return /^[0-9a-f]{4,40}$/i.test(ref) && (await git(dir, 'reset', '--hard', ref)) !== null;
}

async function git(dir: string, ...args: string[]): Promise<string | null> {
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'));
  // Naming the repository keeps Git from finding an enclosing one.
  const env = { ...Object.fromEntries(inherited), GIT_DIR: join(dir, '.git'), GIT_WORK_TREE: dir };
  const { code, stdout } = await runCommandCollect('git', ['-C', dir, ...settings, ...args], {
    env,
    timeoutMs: 15_000,
  });
  return code === 0 ? stdout.trim() : null;
}
