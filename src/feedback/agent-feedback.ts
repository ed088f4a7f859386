// Reports that the agent writes about the desktop itself. They are redacted, shown to the user, and
// sent only when the user submits them.
import { REDACT_PATTERNS, sanitizeLogContent } from '../../contracts/log-sanitizer.ts';
import {
  type KivoFeedback,
  parsePlatformReport,
  TEXT_FIELDS,
} from '../../contracts/markers/platform-report.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import type { SanitizedFeedback, SubmitFeedback } from '../store/chat/composer-slice.ts';

const HEAVY_REDACTION_RATE = 0.3;

/** Shows the payload of a `KIVO_PLATFORM_REPORT` marker as a card; ignores an invalid one. */
export function previewAgentFeedback(bucketId: string, payload: string): void {
  const feedback = parsePlatformReport(payload);
  if (!feedback) return;
  const sanitized = sanitizeFeedback(feedback);
  useChatStore.getState().showFeedbackPreview(bucketId, crypto.randomUUID(), sanitized);
}

function sanitizeFeedback(feedback: KivoFeedback): SanitizedFeedback {
  const redacted = { ...feedback };
  let total = 0;
  let matched = 0;
  for (const field of TEXT_FIELDS) {
    const text = feedback[field];
    total += text.length;
    for (const { re } of REDACT_PATTERNS) matched += text.length - text.replace(re, '').length;
    redacted[field] = sanitizeLogContent(text);
  }
  const rate = total === 0 ? 0 : matched / total;
  return {
    ...redacted,
    _redactionRate: Math.min(rate, 1),
    _heavilyRedacted: rate > HEAVY_REDACTION_RATE,
  };
}

/** Never rejects. The main process sends the request, since the service is on another origin. */
export const submitFeedback: SubmitFeedback = async (feedback) => {
  const { user_request, _redactionRate, _heavilyRedacted, ...fields } = feedback;
  const metadata = {
    appVersion: __APP_VERSION__,
    platform: navigator.platform || 'unknown',
    osVersion: navigator.userAgent,
    ...fields,
    heavily_redacted: _heavilyRedacted,
  };
  try {
    const response = await desktopAPI()?.submitFeedbackReport?.({ text: user_request, metadata });
    return response ?? { ok: false, error: 'not inside the desktop' };
  } catch (error) {
    console.error('[feedback] Submit failed:', error);
    return { ok: false, error: messageOf(error) };
  }
};
