import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../contracts/message-of.ts';

/** Keeps the policy check of a run's latest prompt in its workspace. Never throws. */
export function writePromptPolicyAudit(run: { cwd?: string; runId?: string; audit: object }): void {
  if (!run.cwd) return;
  const name = run.runId?.replace(/[^\w.-]/g, '_') || 'prompt-policy';
  const record = { ...run.audit, source: 'sdk-iframe', createdAt: new Date().toISOString() };
  try {
    const path = join(run.cwd, '.kivostrell-sdk-session', `${name}.prompt-policy.json`);
    replaceFileSync(path, `${JSON.stringify(record, null, 2)}\n`);
  } catch (error) {
    console.warn(`[prompt-policy] failed to write audit: ${messageOf(error)}`);
  }
}
