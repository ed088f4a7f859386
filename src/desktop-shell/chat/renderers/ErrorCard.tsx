// Explains an error in plain words and offers actions to recover.
import { Button } from '@kivostrell/ui';
import { CircleX, TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { MAIN_CHAT_APP_ID } from '../../../../contracts/engine/vocabulary.ts';
import { sendActionResponse } from '../../../bridge/action-response.ts';
import { stopRun } from '../../../bridge/run-dispatch.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { type CardProps, parsePayload } from '../cards.ts';
import { reportError } from '../errors/error-report.ts';
import { type ErrorData, explainError } from '../errors/explain-error.ts';
import { parseQuotaExceeded } from '../errors/quota.ts';
import { QuotaExceededCard } from './QuotaExceededCard.tsx';

interface ErrorAction {
  id: string;
  label: string;
  style?: 'primary' | 'danger' | 'ghost';
  params?: unknown;
}

interface ErrorCardData extends ErrorData {
  actions?: ErrorAction[];
  appId?: string;
}

export default function ErrorCard({ data, messageId }: CardProps) {
  const t = useT();
  const quota = parseQuotaExceeded(data);
  if (quota) return <QuotaExceededCard data={quota} messageId={messageId} />;
  const read = readErrorData(data);
  if (!read) {
    return <p className="text-danger-text">{t('errorCard.unreadableError')}</p>;
  }
  return <Explanation data={read} messageId={messageId} />;
}

interface ExplanationProps {
  data: ErrorCardData;
  messageId: string;
}

function Explanation({ data, messageId }: ExplanationProps) {
  const t = useT();
  const { error, code, recoverable = false, actions = [], appId } = data;
  const { title, hint, needsLogin } = explainError(data);
  // biome-ignore lint/correctness/useExhaustiveDependencies: report only on the first render
  useEffect(() => {
    const concerned = appId || MAIN_CHAT_APP_ID;
    reportError(messageId, { error, code, appId: concerned, title, hint });
  }, [messageId]);

  const isBusy = /agent loop is already running/i.test(error);
  return (
    <div className="notice-card" data-tone="danger">
      <p className="notice-title">
        {recoverable ? (
          <TriangleAlert className="text-warn-text" />
        ) : (
          <CircleX className="text-danger-text" />
        )}
        {title}
      </p>
      <p className="text-muted">{hint}</p>
      {error && !isBusy && !needsLogin && (
        <p className="line-clamp-4 text-sm wrap-anywhere text-muted">
          {t('errorCard.reason', { reason: error })}
        </p>
      )}
      {isBusy && <StopPreviousTask />}
      {!isBusy && code === 'authentication_error' && (
        <Button
          tone="primary"
          className="self-stretch"
          onClick={() => useUIStore.getState().openKivoAgentSettings()}
        >
          {t('errorCard.openSettings')}
        </Button>
      )}
      {!isBusy && actions.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {actions.map(({ id, label, style, params }) => (
            <Button
              key={id}
              tone={style === 'primary' || style === 'danger' ? style : 'secondary'}
              onClick={() => sendActionResponse({ actionId: id, params })}
            >
              {label}
            </Button>
          ))}
        </div>
      )}
    </div>
  );
}

function StopPreviousTask() {
  const t = useT();
  const [isStopped, setStopped] = useState(false);
  if (isStopped) {
    return <p className="text-accent-text">{t('errorCard.previousStopped')}</p>;
  }
  const stop = () => {
    stopRun();
    setStopped(true);
  };
  return (
    <Button tone="primary" className="self-stretch" onClick={stop}>
      {t('errorCard.stopPrevious')}
    </Button>
  );
}

function readErrorData(data: string): ErrorCardData | undefined {
  const read = parsePayload<ErrorCardData>(data);
  if (!read) return undefined;
  const error: unknown = read.error ?? '';
  const actions = Array.isArray(read.actions) ? read.actions : [];
  return { ...read, actions, error: typeof error === 'string' ? error : JSON.stringify(error) };
}
