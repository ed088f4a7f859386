// Logs an error shown in the chat to the app's runtime error log.
import { desktopAPI } from '../../../desktop-api.ts';
import { creationTime } from '../../../store/chat/message.ts';
import { t } from '../../../store/translate.ts';
import { isUpstreamApiInstability } from './known-errors.ts';

interface ShownError {
  error: string;
  code: string | undefined;
  appId: string;
  title: string;
  hint: string;
}

type Category = [applies: boolean, category: string, severity: 'warning' | 'error'];

const reported = new Set<string>();

/**
 * Reports each message once, however often its card mounts, and skips messages from earlier
 * launches.
 */
export function reportError(messageId: string, shown: ShownError): void {
  if (reported.has(messageId) || !isFromThisLaunch(messageId)) return;
  reported.add(messageId);
  const { appId, error, code } = shown;
  const [, category, severity] = categorize(error, code);
  const api = desktopAPI();
  const sample = {
    kind: 'promise_rejection',
    message: error || 'KivoAgent error',
    stack: buildErrorDiagnostic(shown),
    url: `kivostrell://error-card/${code || 'unknown'}`,
    category,
    severity,
  } as const;
  api?.logRuntimeError?.(appId, sample).catch(() => {});
  api?.logFlushErrors?.().catch(() => {});
}

/** Older messages were loaded from storage. */
const isFromThisLaunch = (messageId: string) =>
  (creationTime(messageId) ?? 0) >= Math.floor(performance.timeOrigin);

function categorize(error: string, code?: string): Category {
  const categories: Category[] = [
    [
      code === 'upstream_timeout' || /request was aborted by timeout signal/i.test(error),
      'agent_timeout',
      'warning',
    ],
    [
      code === 'authentication_error' ||
        /incorrect api key|invalid api key|authenticationerror|unauthorized/i.test(error),
      'user_config',
      'warning',
    ],
    [
      /bytestring|instructions are required|bad_response_status_code/i.test(error),
      'product_error',
      'error',
    ],
    [
      /enotfound|tls connection|network socket|fetch failed|econnreset|eai_again|aggregateerror/i.test(
        error,
      ),
      'network',
      'warning',
    ],
  ];
  return categories.find(([applies]) => applies) ?? [true, 'runtime', 'error'];
}

function buildErrorDiagnostic(shown: ShownError): string {
  const { error, code, appId, title, hint } = shown;
  const isUpstream = isUpstreamApiInstability(error, code);
  const diagnosis = t(isUpstream ? 'errorCard.upstreamDiagnosis' : 'errorCard.openDiagnosis');
  const lines = error.split(/\r?\n/).filter(Boolean);
  return [
    'KivoStrell Error Diagnostic',
    `time: ${new Date().toISOString()}`,
    `appId: ${appId}`,
    `code: ${code || 'unknown'}`,
    `title: ${title}`,
    `hint: ${hint}`,
    diagnosis,
    'context(last 20 lines):',
    lines.length > 0 ? lines.slice(-20).join('\n') : error || 'empty error',
  ].join('\n');
}
