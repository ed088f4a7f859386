// Asks whether to attach logs, uploads them, and opens the feedback page in the user's browser.
import { Button, Checkbox, Dialog } from '@kivostrell/ui';
import { useState } from 'react';
import type { UploadResponse } from '../../../contracts/ipc/feedback.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { openInBrowser } from '../open-in-browser.ts';

export default function FeedbackConfirmDialog({ onClose }: { onClose(): void }) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const [attachesLogs, setAttachesLogs] = useState(true);
  const [isUploading, setUploading] = useState(false);
  const [uploadError, setUploadError] = useState<string>();
  const serviceUrl = desktopAPI()?.feedbackServiceUrl;
  const failure = uploadError && t('feedback.uploadFailed', { reason: uploadError });
  const notice = serviceUrl ? failure : t('feedback.noService');

  const confirm = async () => {
    setUploading(attachesLogs);
    const upload = attachesLogs ? await uploadLogs(locale) : undefined;
    setUploading(false);
    const query = new URLSearchParams({ v: __APP_VERSION__, os: navigator.platform, lang: locale });
    if (upload?.ok) query.set('log', upload.ossKey);
    // A failed upload never stops a report.
    openInBrowser(`${serviceUrl}/?${query}`);
    if (upload?.ok === false) setUploadError(upload.error);
    else onClose();
  };

  return (
    <Dialog
      open
      title={t('feedback.title')}
      description={notice ? <span role="alert">{notice}</span> : t('feedback.description')}
      onClose={() => isUploading || onClose()}
      actions={
        <>
          <Button
            tone="link"
            className="mr-auto"
            disabled={isUploading}
            onClick={() => desktopAPI()?.openLogsFolder?.()}
          >
            {t('feedback.viewLogs')}
          </Button>
          <Button disabled={isUploading} onClick={onClose}>
            {t(notice ? 'shell.close' : 'feedback.cancel')}
          </Button>
          {!notice && (
            <Button tone="primary" isBusy={isUploading} disabled={isUploading} onClick={confirm}>
              {t(isUploading ? 'feedback.uploading' : 'feedback.continue')}
            </Button>
          )}
        </>
      }
    >
      {!notice && (
        <Checkbox checked={attachesLogs} disabled={isUploading} onCheckedChange={setAttachesLogs}>
          {t('feedback.attachLogs')}
        </Checkbox>
      )}
    </Dialog>
  );
}

const uploadLogs = async (locale: string): Promise<UploadResponse | undefined> =>
  desktopAPI()
    ?.uploadFeedbackLogs?.({ locale })
    .catch((error) => ({ ok: false as const, error: messageOf(error) }));
