import { call, value } from './rows.ts';

export type FeedbackUploadErrorCode =
  'E_NO_SERVICE' | 'E_SIGN_FAILED' | 'E_TOO_LARGE' | 'E_PUT_FAILED' | 'E_TIMEOUT' | 'E_NETWORK';

export type UploadResponse =
  | { ok: true; ossKey: string; sizeBytes: number; truncated: boolean }
  | { ok: false; error: string; code?: FeedbackUploadErrorCode };

export interface FeedbackReport {
  text: string;
  metadata: Record<string, unknown>;
}

export type SubmitResponse = { ok: true; id?: string } | { ok: false; error: string };

export interface FeedbackCalls {
  'feedback:upload-logs': (request?: { locale?: string }) => UploadResponse;
  'feedback:open-logs-folder': () => { ok: boolean };
  'feedback:submit': (report: FeedbackReport) => SubmitResponse;
}

declare module './index.ts' {
  interface Calls extends FeedbackCalls {}
}

export const feedbackApi = {
  feedbackServiceUrl: value('feedbackServiceUrl'),
  uploadFeedbackLogs: call('feedback:upload-logs'),
  openLogsFolder: call('feedback:open-logs-folder'),
  submitFeedbackReport: call('feedback:submit'),
};
