// What went wrong, in plain words, and what a person can do about it.
import { useEffect, useState } from 'react';
import { MAIN_CHAT_APP_ID } from '../../../../contracts/engine/vocabulary.ts';
import { sendActionResponse } from '../../../bridge/action-response.ts';
import { sendAbort } from '../../../bridge/run-dispatch.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { type CardProps, parsePayload } from '../cards.ts';
import { reportError } from '../errors/error-report.ts';
import { genericFriendly, matchKnownError } from '../errors/known-errors.ts';

interface ErrorAction {
  id: string;
  label: string;
  style?: 'primary' | 'danger' | 'ghost';
  params?: unknown;
}

interface ErrorData {
  error: string;
  code?: string;
  recoverable?: boolean;
  recoveryHint?: string;
  actions?: ErrorAction[];
  appId?: string;
}

export default function ErrorCard({ data, messageId }: CardProps) {
  const isChinese = useUIStore((state) => state.locale === 'zh');
  const read = readErrorData(data);
  if (!read) {
    return (
      <p className="text-danger-text">{isChinese ? '解析错误' : 'Failed to parse error data'}</p>
    );
  }
  return <Explanation data={read} messageId={messageId} isChinese={isChinese} />;
}

interface ExplanationProps {
  data: ErrorData;
  messageId: string;
  isChinese: boolean;
}

function Explanation({ data, messageId, isChinese }: ExplanationProps) {
  const { error, code, recoverable = false, recoveryHint, actions = [], appId } = data;
  const friendly = matchKnownError(error, code) ?? genericFriendly(recoverable);
  const title = isChinese ? friendly.zh : friendly.en;
  const hint = recoveryHint || (isChinese ? friendly.hint_zh : friendly.hint_en);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the report is of the first drawing
  useEffect(() => {
    const concerned = appId || MAIN_CHAT_APP_ID;
    reportError(messageId, { error, code, appId: concerned, title, hint, isChinese });
  }, [messageId]);

  const isBusy = /agent loop is already running/i.test(error);
  return (
    <div className="notice-card" data-tone="danger">
      <p className="notice-title">
        <span aria-hidden="true">{recoverable ? '⚠️' : '❌'}</span>
        {title}
      </p>
      <p className="text-muted">{hint}</p>
      {isBusy && <StopPreviousTask isChinese={isChinese} />}
      {!isBusy && code === 'authentication_error' && (
        <button
          type="button"
          className="main-button"
          onClick={() => useUIStore.getState().openKivoAgentSettings()}
        >
          {isChinese ? '⚙ 打开设置' : '⚙ Open Settings'}
        </button>
      )}
      {!isBusy && actions.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {actions.map(({ id, label, style, params }) => (
            <button
              key={id}
              type="button"
              className={buttonClass(style)}
              onClick={() => sendActionResponse({ actionId: id, params })}
            >
              {label}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}

function StopPreviousTask({ isChinese }: { isChinese: boolean }) {
  const [isStopped, setStopped] = useState(false);
  if (isStopped) {
    return (
      <p className="text-accent-text">
        ✓ {isChinese ? '已停止，可以继续对话了' : 'Stopped. You can continue now.'}
      </p>
    );
  }
  const stop = () => {
    sendAbort();
    setStopped(true);
  };
  return (
    <button type="button" className="main-button" onClick={stop}>
      {isChinese ? '⏹ 停止旧任务，重新开始' : '⏹ Stop previous task'}
    </button>
  );
}

function buttonClass(style: ErrorAction['style']): string {
  if (style === 'primary') return 'main-button';
  return style === 'danger' ? 'main-button danger-button' : 'quiet-button';
}

function readErrorData(data: string): ErrorData | undefined {
  const read = parsePayload<ErrorData>(data);
  if (!read) return undefined;
  const error: unknown = read.error ?? '';
  const actions = Array.isArray(read.actions) ? read.actions : [];
  return { ...read, actions, error: typeof error === 'string' ? error : JSON.stringify(error) };
}
