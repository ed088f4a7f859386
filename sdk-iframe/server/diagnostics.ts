import { sanitizeLogContent } from '../../contracts/log-sanitizer.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import type { Diagnostic } from '../runs/reporting.ts';
import type { ServerConfig } from './config.ts';

/** Returns at once and never fails. Sends nothing unless a diagnostics service is configured. */
export function uploadAuthoringDiagnostic(
  { kivostrellRoot }: Pick<ServerConfig, 'kivostrellRoot'>,
  { appId, code, message, diagnostic }: Diagnostic,
): void {
  const endpoint = process.env.KIVOSTRELL_DIAGNOSTIC_URL;
  if (!endpoint || process.env.NODE_ENV === 'development') return;
  Promise.try(async () => {
    const response = await fetch(endpoint, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        appId: appId || 'kivoapp-create',
        code,
        // Redact first: a secret cut in half would no longer be recognized.
        message: sanitizeLogContent(message).slice(0, 4000),
        diagnostic: sanitizeLogContent(diagnostic).slice(0, 60_000),
        appVersion: readJsonRecord(kivostrellRoot, 'package.json')?.version ?? '0.0.0',
        platform: `${process.platform}-${process.arch}`,
      }),
      signal: AbortSignal.timeout(5000),
    });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
  }).catch((error) => console.warn(`[diagnostic] upload failed: ${messageOf(error)}`));
}
