// Installs Claude Code as a managed command, once the user has confirmed it.
import { randomInt } from 'node:crypto';
import type { AgentInstallReply } from '../../../contracts/ipc/cli-tools.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { wrapperFor, writeExecutable } from './managed-commands.ts';
import { detectClaudeCodeCli, managedAgentPath } from './outside-agent.ts';

const CONFIRMATION_TTL_MS = 30_000;

const expiryOfToken = new Map<string, number>();

export function issueConfirmation(): { token: string; ttlMs: number } {
  const random = randomInt(36 ** 8)
    .toString(36)
    .padStart(8, '0');
  const token = `ic-${Date.now()}-${random}`;
  expiryOfToken.set(token, Date.now() + CONFIRMATION_TTL_MS);
  return { token, ttlMs: CONFIRMATION_TTL_MS };
}

/** Never throws. */
export async function installAgent(
  token: string,
  report: (line: string) => void,
): Promise<AgentInstallReply> {
  const expiry = expiryOfToken.get(token);
  expiryOfToken.delete(token);
  if (expiry === undefined) {
    report('refused: missing confirmation token');
    return { ok: false, error: 'confirmation token required' };
  }
  if (Date.now() > expiry) {
    report('refused: confirmation token expired');
    return { ok: false, error: 'confirmation expired' };
  }

  const detection = await detectClaudeCodeCli().catch(() => undefined);
  if (detection?.path) {
    report(`already installed at ${detection.path}`);
    return { ok: true, alreadyInstalled: true, path: detection.path };
  }
  const path = managedAgentPath();
  if (detection?.bundledPath) {
    report(`installing bundled Claude Code CLI from ${detection.bundledPath}`);
    try {
      await writeExecutable(path, wrapperFor([detection.bundledPath]));
      report(`done, claude at ${path}`);
      return { ok: true, alreadyInstalled: false, path };
    } catch (error) {
      report(`bundled install failed: ${messageOf(error)}`);
    }
  }

  report('bundled Claude Code CLI unavailable; downloading pinned npm native package');
  try {
    const { installClaudeCodeFromNpm } = await import('./pinned-package.ts');
    const { packageName, version, sourceName } = await installClaudeCodeFromNpm(report);
    report(`done, npm ${packageName}@${version} from ${sourceName}, claude at ${path}`);
    return { ok: true, alreadyInstalled: false, path };
  } catch (error) {
    report(`npm package fallback failed: ${messageOf(error)}`);
    return { ok: false, error: messageOf(error) };
  }
}
