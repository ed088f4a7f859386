import { join } from 'node:path';
import type { UploadResponse } from '../../contracts/ipc/feedback.ts';
import { sanitizeLogFile } from '../../contracts/log-sanitizer.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getAppVersion } from '../core/app-version.ts';
import { getDesktop } from '../core/desktop.ts';
import { getUserDataDir } from '../core/paths.ts';
import { getFeedbackServiceUrl } from '../core/service-addresses.ts';
import { handle, handleOrReject } from '../ipc/registry.ts';
import { getSecretRoot, listSecretValues } from '../secrets/app-secret-store.ts';
import { omitAppMessages } from './app-messages.ts';
import { bundleFeedbackLogs } from './bundle.ts';
import { FeedbackUploadError, postReport, uploadFeedbackLogs } from './service-client.ts';

const getLogsDir = () => join(getUserDataDir(), 'logs');

export function registerFeedbackUploadIPC(): void {
  handle('feedback:upload-logs', (request) => uploadLogs(request?.locale === 'en' ? 'en' : 'zh'));
  handle('feedback:submit', (report) => postReport(report, requireService()));
  handleOrReject('feedback:open-logs-folder', () =>
    getDesktop()
      .openPath(getLogsDir())
      .then(
        (failure) => ({ ok: !failure }),
        () => ({ ok: false }),
      ),
  );
}

async function uploadLogs(locale: string): Promise<UploadResponse> {
  try {
    const serverBaseUrl = requireService();
    const [version, platform] = [getAppVersion(), process.platform];
    const { data, manifest } = await bundleFeedbackLogs({
      logsDir: getLogsDir(),
      crashDir: getDesktop().crashFolder,
      sanitize: (text) => sanitizeLogFile(omitAppMessages(text)),
      secrets: listSecretValues(getSecretRoot()),
      appMetadata: { version, platform, locale },
    });
    const metadata = { appVersion: version, platform, locale };
    const { ossKey } = await uploadFeedbackLogs(data, metadata, { serverBaseUrl });
    const truncated = manifest.truncated_files.length > 0;
    return { ok: true, ossKey, sizeBytes: data.length, truncated };
  } catch (error) {
    const isUploadError = error instanceof FeedbackUploadError;
    return { ok: false, error: messageOf(error), ...(isUploadError && { code: error.code }) };
  }
}

function requireService(): string {
  const url = getFeedbackServiceUrl();
  if (!url) throw new FeedbackUploadError('E_NO_SERVICE', 'no feedback service is set');
  return url;
}
