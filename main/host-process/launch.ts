// From what a page asks for to the command line, folder and environment of its process.
import { mkdir } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import type { LaunchRequest } from '../../contracts/app-bridge/actions/processes.ts';
import {
  type DeclaringApp,
  declaredBinaries,
  type ResolvedProgram,
  type ResolveOptions,
  resolveProgram,
} from './app-programs.ts';
import { composeEnvironment } from './environment.ts';
import { ProgramError } from './program-error.ts';

export interface Launch {
  command: string;
  args: string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
}

/** The only paths that an app without declared binaries may name. */
const legacyCommands = ['/bin/sh', '/bin/bash', '/bin/zsh', '/usr/bin/env'];
const browserName = /^(google-)?chrom(e|ium)/;

export async function prepareLaunch(
  app: DeclaringApp,
  request: LaunchRequest,
  options: ResolveOptions,
): Promise<Launch> {
  const { args = [], envProfile: profile = 'cli-default' } = request;
  const { command, binDir } =
    declaredBinaries(app).length > 0
      ? await resolveProgram(app, request.command, options)
      : resolveLegacyCommand(request.command);
  const own = { ...(await browserVariable(app)), ...request.env };
  const env = composeEnvironment({ manifest: app.manifest, profile, binDir, env: own });
  const { filesDir } = app;
  await mkdir(filesDir, { recursive: true });
  return { command, args, env, cwd: resolve(filesDir, request.cwd ?? '') };
}

/**
 * For a script of the desktop's own that holds the user's keys: the app's manifest, variables and
 * folder could each run the app's code in its process.
 */
export function prepareOwnScript(args: string[], env: Record<string, string>): Launch {
  const environment = composeEnvironment({ manifest: undefined, profile: 'cli-default', env });
  return { command: process.execPath, args, env: environment, cwd: dirname(process.execPath) };
}

/** A bare name is looked up by the system, in the PATH of the process. */
function resolveLegacyCommand(command: string): ResolvedProgram {
  if (!/[/\\]/.test(command) || legacyCommands.includes(command)) {
    return { command, source: 'system' };
  }
  throw new ProgramError(
    'NOT_DECLARED',
    `"${command}" must be declared in the manifest's binaries`,
  );
}

/** Headless tooling finds its browser through this variable. */
async function browserVariable(app: DeclaringApp): Promise<Record<string, string>> {
  const browser = declaredBinaries(app).find(({ name }) => browserName.test(name));
  const found =
    browser && (await resolveProgram(app, browser.name, { installs: 'none' }).catch(() => {}));
  return found ? { CHROME_BIN: found.command } : {};
}
