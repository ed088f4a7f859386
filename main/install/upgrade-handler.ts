// Runs a package's `onUpgrade` module in a child process: it is foreign code and may hang or crash.
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { extname, join, win32 } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { endTreeNow, startTree } from '@kivostrell/node-kit/process-tree';
import { withoutModelKeys } from '../../contracts/engine/model-keys.ts';
import { getBundledNodeSpawn } from './bundled-node.ts';

interface OnUpgradeContext {
  prevVersion: string;
  nextVersion: string;
  prevSchemaVersion: number | undefined;
  nextSchemaVersion: number | undefined;
  stateDir: string;
}

interface OnUpgradeResult {
  migrated: boolean;
  reason?: string;
}

const maxOutputChars = 8_000;

/** The child's program. Its answer is the last line, since the handler may print as well. */
const runner = `
const { url, context } = JSON.parse(process.argv[1]);
let answer;
try {
  const module = await import(url);
  const candidates = [module.default, module.onUpgrade, module.default?.default, module.default?.onUpgrade];
  const handler = candidates.find((candidate) => typeof candidate === 'function');
  const { migrated, reason } = (await handler?.(context)) ?? {};
  answer = handler
    ? { migrated: migrated === true, reason: reason && String(reason).slice(0, 500) }
    : null;
} catch (error) {
  answer = { error: String(error?.message ?? error).slice(0, 500) };
}
process.stdout.write('\\n' + JSON.stringify({ answer }), () => process.exit());
`;

/** Why the declared module must not run, if there is a reason. */
export function findHandlerProblem(appDir: string, declared: string): string | undefined {
  if (win32.isAbsolute(declared) || declared.split(/[/\\]/).includes('..')) {
    return `rejected (absolute or traversal): ${declared}`;
  }
  const path = join(appDir, declared);
  if (!isReallyWithin(appDir, path)) {
    return `path escapes installDir, refusing to invoke: ${declared}`;
  }
  const extension = extname(declared).toLowerCase();
  if (extension !== '.js') {
    return `refused (only .js allowed, got ${extension || '<none>'}): ${declared}`;
  }
  return existsSync(path) ? undefined : `handler not found: ${path}`;
}

/**
 * Undefined if the module exports no handler. Throws if the handler throws, exits without an answer
 * or exceeds the time limit.
 */
export async function runUpgradeHandler(
  modulePath: string,
  context: OnUpgradeContext,
  timeoutMs = 30_000,
): Promise<OnUpgradeResult | undefined> {
  const { bin, env } = getBundledNodeSpawn();
  const request = JSON.stringify({ url: pathToFileURL(modulePath).href, context });
  const child = startTree(bin, ['--input-type=module', '--eval', runner, request], {
    cwd: context.stateDir,
    env: { ...withoutModelKeys(process.env), ...env },
  });
  let output = '';
  child.stdin.end();
  child.stderr.resume();
  child.stdout.setEncoding('utf8').on('data', (text) => {
    output = (output + text).slice(-maxOutputChars);
  });
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    await once(child, 'close', { signal });
  } catch (error) {
    await endTreeNow(child);
    throw signal.aborted ? new Error(`timed out after ${timeoutMs} ms`) : error;
  }

  const lastLine = output.slice(output.lastIndexOf('\n') + 1);
  if (!lastLine.startsWith('{"answer":')) {
    throw new Error(`exited without an answer (${child.signalCode ?? child.exitCode})`);
  }
  const { answer } = JSON.parse(lastLine);
  if (answer && 'error' in answer) throw new Error(answer.error);
  return answer ?? undefined;
}
