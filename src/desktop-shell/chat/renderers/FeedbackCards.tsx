// The agent's report about the desktop: its preview, and the receipt that replaces it.
import { Button } from '@kivostrell/ui';
import { Check, ClipboardList } from 'lucide-react';
import { ownValue } from '../../../../contracts/records.ts';
import { desktopAPI } from '../../../desktop-api.ts';
import { submitFeedback } from '../../../feedback/agent-feedback.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { useT } from '../../../store/translate.ts';
import type { CardProps } from '../cards.ts';

const severityColors: Record<string, string> = {
  blocker: 'text-danger-text',
  degraded: 'text-warn-text',
};
const issueLabels: Record<string, string> = {
  capability_not_implemented: 'Capability Gap',
  spec_gap: 'Spec Gap',
  toolkit_gap: 'Toolkit Gap',
  validation_too_strict: 'Validation Issue',
  client_rendering_bug: 'Rendering Bug',
  api_inconsistency: 'API Issue',
};
const detailFields = [
  'attempted',
  'workaround',
  'code_snippet',
  'conversation_summary',
  'spec_reference',
];

export function FeedbackPreviewBubble({ data: id }: CardProps) {
  const t = useT();
  const feedback = useChatStore((state) => state.pendingFeedback[id]);
  // In the store, since the list unmounts a card that scrolls out of sight.
  const status = useChatStore((state) => state.feedbackStatus[id]);
  if (!feedback) return null;
  const { submitPendingFeedback, cancelPendingFeedback } = useChatStore.getState();
  const hasService = Boolean(desktopAPI()?.feedbackServiceUrl);
  const isSending = status === 'sending';
  const severity = String(feedback.severity);
  const issueType = String(feedback.issue_type);
  const details = detailFields.map((field) => feedback[field]).filter(Boolean);
  return (
    <div className="notice-card w-130 max-w-full items-stretch wrap-anywhere" data-tone="neutral">
      <div className="notice-title flex-wrap">
        <ClipboardList />
        {t('feedback.previewTitle')}
        <span className={`notice-category bg-fill ${severityColors[severity] ?? 'text-muted'}`}>
          {severity.toUpperCase()}
        </span>
        <span className="notice-category bg-fill text-muted">
          {ownValue(issueLabels, issueType) ?? issueType}
        </span>
      </div>
      <RedactedText text={feedback.user_request} />
      <div className="flex flex-col gap-1 rounded-lg bg-hover p-2.5">
        <RedactedText label={t('feedback.issue')} text={feedback.failure} />
        <RedactedText label={t('feedback.fix')} text={feedback.suggestion} />
      </div>
      {details.length > 0 && (
        <details className="text-xs text-muted">
          <summary className="cursor-pointer">{t('feedback.details')}</summary>
          <RedactedText text={details.join('\n\n')} />
        </details>
      )}
      {feedback._heavilyRedacted && (
        <p className="text-xs text-warn-text">{t('feedback.heavyRedaction')}</p>
      )}
      {status === 'failed' && (
        <p role="alert" className="text-xs text-danger-text">
          {t('feedback.submitFailed')}
        </p>
      )}
      <div className="flex justify-end gap-2">
        <Button size="sm" disabled={isSending} onClick={() => cancelPendingFeedback(id)}>
          {t('feedback.cancel')}
        </Button>
        <Button
          size="sm"
          tone="primary"
          disabled={isSending || !hasService}
          onClick={() => void submitPendingFeedback(id, submitFeedback)}
        >
          {isSending ? '...' : t('feedback.submit')}
        </Button>
      </div>
      <p className="text-xs text-muted">
        {t(hasService ? 'feedback.disclaimer' : 'feedback.noService')}
      </p>
    </div>
  );
}

export function FeedbackSentBubble() {
  const t = useT();
  return (
    <p role="status" className="flex items-center gap-2">
      <Check className="text-done-text" />
      {t('feedback.sent')}
    </p>
  );
}

/** Highlights the labels, such as [EMAIL], that replaced redacted text. */
function RedactedText({ label, text }: { label?: string; text: unknown }) {
  if (!text) return null;
  const pieces = String(text).split(/(\[[A-Z_]+\])/);
  return (
    <p className="whitespace-pre-wrap">
      {label && <strong>{label} </strong>}
      {pieces.map((piece, index) =>
        index % 2 === 0 ? (
          piece
        ) : (
          <mark
            // biome-ignore lint/suspicious/noArrayIndexKey: the pieces never move
            key={index}
            className="rounded bg-danger/10 text-[0.9em] font-bold text-danger-text"
          >
            {piece}
          </mark>
        ),
      )}
    </p>
  );
}
