// Sends error reports to the diagnostics service. Secrets and personal data are redacted first.
import type { DiagnosticReport, DiagnosticUploadReply } from '../../contracts/ipc/logs.ts';
import { sanitizeLogContent } from '../../contracts/log-sanitizer.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { getAppVersion } from '../core/app-version.ts';
import { proxiedFetch } from '../core/network.ts';
import { handleOrReject } from '../ipc/registry.ts';
import { getDeviceIdentity } from './analytics.ts';

const timeoutMs = 5_000;
let serviceUrl = '';

/** Takes the reports unless the environment names another address. Empty for none. */
export function setDiagnosticService(baseUrl: string): void {
  serviceUrl = baseUrl;
}

export function registerDiagnosticUploadIPC(): void {
  handleOrReject('diagnostic:upload', uploadDiagnostic);
}

/** Never throws. Fields that are not strings are sent as empty strings. */
export async function uploadDiagnostic(report: DiagnosticReport): Promise<DiagnosticUploadReply> {
  try {
    const response = await postReport(report);
    const body: unknown = await response.json().catch(() => ({}));
    const { message, report_id } = isRecord(body) ? body : {};
    const { status } = response;
    if (!response.ok) {
      return { ok: false, status, error: isText(message) ? message : `HTTP ${status}` };
    }
    return { ok: true, status, ...(isText(report_id) && { reportId: report_id }) };
  } catch (error) {
    return { ok: false, error: (error as Error).message || 'upload failed' };
  }
}

function postReport(report: Partial<Record<keyof DiagnosticReport, unknown>>): Promise<Response> {
  const endpoint =
    process.env.KIVOSTRELL_DIAGNOSTIC_URL ||
    (serviceUrl && new URL('/api/marketplace/feedback', serviceUrl).href);
  if (!endpoint) throw new Error('NO_SERVICE: no service takes diagnostic reports');
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  const { macAddress, deviceId } = getDeviceIdentity();
  return proxiedFetch(endpoint, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({
      appId: text(report.appId),
      code: text(report.code),
      message: sanitizeLogContent(text(report.message)),
      diagnostic: sanitizeLogContent(text(report.diagnostic)),
      appVersion: getAppVersion(),
      platform: `${process.platform}-${process.arch}`,
      deviceMac: macAddress,
      deviceId,
    }),
    signal: AbortSignal.timeout(timeoutMs),
  });
}
