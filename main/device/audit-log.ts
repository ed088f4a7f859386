// The trail of the broker's decisions: JSON lines, each followed by a tab and its signature.
import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { DeviceErrorCode } from '../../contracts/app-bridge/device-result.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getUserDataDir } from '../core/paths.ts';
import { getSecureHmacKeySync } from './keys.ts';
import { sign } from './signed-file.ts';

interface AuditEvent {
  category: 'permission' | 'rate-limit' | 'blocklist' | 'device' | 'network' | 'rtc' | 'tamper';
  action: string;
  appId?: string;
  target?: string;
  outcome: 'ok' | 'deny' | 'error';
  code?: DeviceErrorCode;
  meta?: object;
}

const rollAtBytes = 10 * 1024 * 1024;
const secretName = /token|secret|password|api_?key|^authorization$|^bearer$/i;
const secretPair =
  /("(?:api[_-]?key|(?:refresh|access)[_-]?token|token|bearer|authorization|password|passwd|pwd|secret)"\s*:\s*")[^"]+"/gi;

/** Never throws. */
export function audit({ category, action, appId, target, outcome, code, meta }: AuditEvent): void {
  try {
    const ts = new Date().toISOString();
    const event = { ts, category, action, appId, target, outcome, code, meta: redact(meta) };
    const text = JSON.stringify(event);
    const file = join(getUserDataDir(), 'device-audit.jsonl');
    mkdirSync(getUserDataDir(), { recursive: true });
    rollIfFull(file);
    appendFileSync(file, `${text}\t${sign(getSecureHmacKeySync('audit-log'), text)}\n`);
  } catch (error) {
    console.warn(`[audit-log] append failed: ${messageOf(error)}`);
  }
}

function rollIfFull(file: string): void {
  try {
    const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    if (size >= rollAtBytes) renameSync(file, `${file}.1.jsonl`);
  } catch (error) {
    console.warn(`[audit-log] roll failed: ${messageOf(error)}`);
  }
}

function redact(value: unknown): unknown {
  if (typeof value === 'string') {
    return value
      .replace(secretPair, '$1[REDACTED]"')
      .replace(/(bearer\s+)[\w.+/=-]+/gi, '$1[REDACTED]');
  }
  if (Array.isArray(value)) return value.map(redact);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, one]) => [
      name,
      secretName.test(name) ? '[REDACTED]' : redact(one),
    ]),
  );
}
