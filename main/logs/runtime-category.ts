// Classifies a runtime error by its message.
import type { ErrorSample } from '../../contracts/log-events.ts';

type RuntimeCategory =
  | 'development_noise'
  | 'user_action'
  | 'agent_timeout'
  | 'user_config'
  | 'network'
  | 'product_error'
  | 'runtime';

interface RuntimeClassification {
  category: RuntimeCategory;
  severity: NonNullable<ErrorSample['severity']>;
  /** Whether to report it to the diagnostics service; other errors are local noise. */
  isRemote: boolean;
}

interface Rule extends RuntimeClassification {
  /** Gets the text in lower case. */
  matches(text: string): boolean;
}

/** The first that matches decides. */
const rules: readonly Rule[] = [
  {
    category: 'development_noise',
    severity: 'info',
    isRemote: false,
    matches: someLine(
      (line) =>
        /localhost:51\d\d\/src\//.test(line) && line.includes('dynamically imported module'),
    ),
  },
  {
    category: 'user_action',
    severity: 'info',
    isRemote: false,
    matches: someLine(
      (line) =>
        hasInOrder(line, 'clipboard', 'write permission denied') ||
        hasInOrder(line, 'writetext', 'permission denied'),
    ),
  },
  {
    category: 'agent_timeout',
    severity: 'warning',
    isRemote: true,
    matches: hasAny(
      'request was aborted by timeout signal',
      'upstream did not respond within',
      'upstream_timeout',
    ),
  },
  {
    category: 'user_config',
    severity: 'warning',
    isRemote: true,
    matches: hasAny(
      'incorrect api key',
      'invalid api key',
      'authentication fails',
      'authenticationerror',
      'unauthorized',
    ),
  },
  {
    category: 'network',
    severity: 'warning',
    isRemote: true,
    matches: hasAny(
      'enotfound',
      'tls connection',
      'network socket',
      'fetch failed',
      'econnreset',
      'eai_again',
      'aggregateerror',
    ),
  },
  {
    category: 'product_error',
    severity: 'error',
    isRemote: true,
    matches: hasAny('bytestring', 'instructions are required', 'bad_response_status_code'),
  },
];

export function classifyRuntimeSample(
  sample: Pick<ErrorSample, 'message' | 'url'>,
): RuntimeClassification {
  const text = `${sample.message}\n${sample.url ?? ''}`.toLowerCase();
  const rule = rules.find(({ matches }) => matches(text));
  if (!rule) return { category: 'runtime', severity: 'error', isRemote: true };
  const { category, severity, isRemote } = rule;
  return { category, severity, isRemote };
}

function hasAny(...parts: string[]): Rule['matches'] {
  return (text) => parts.some((part) => text.includes(part));
}

function someLine(test: (line: string) => boolean): Rule['matches'] {
  return (text) => text.split('\n').some(test);
}

function hasInOrder(line: string, first: string, then: string): boolean {
  const start = line.indexOf(first);
  return start >= 0 && line.includes(then, start + first.length);
}
