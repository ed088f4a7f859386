// What the agent is told about code that fails when the app is parsed or run.

const IMPACTS = ['blocker', 'major', 'minor'] as const;

export interface RuntimeValidationError {
  /** Such as "syntax_error", "runtime_error" or "csp_violation". */
  category: string;
  impact: (typeof IMPACTS)[number];
  confidence?: 'high' | 'medium';
  /** Such as "parse", "init" or "render". */
  phase: string;
  message: string;
  location?: { line: number; col?: number };
  trigger?: string;
  domSelector?: string;
  expectedVsObserved?: string;
  sourceSnippet?: string;
  suggestedFix: string;
  patchScope: string;
}

export interface RuntimeValidationResult {
  appId: string;
  passed: boolean;
  errors: RuntimeValidationError[];
  durationMs: number;
}

export const RUNTIME_VALIDATION_CONSTANTS = {
  ERROR_COLLECT_DELAY_MS: 1_000,
  INIT_TIMEOUT_MS: 5_000,
  BLANK_SCREEN_MIN_TEXT_LENGTH: 10,
  MAX_RUNTIME_FIX_ROUNDS: 2,
  MAX_ERRORS_IN_FEEDBACK: 8,
} as const;

export function buildRuntimeValidationFeedback(
  appId: string,
  errors: RuntimeValidationError[],
  round: number,
): string | undefined {
  if (errors.length === 0) return undefined;
  const { MAX_RUNTIME_FIX_ROUNDS, MAX_ERRORS_IN_FEEDBACK } = RUNTIME_VALIDATION_CONSTANTS;
  const kept = errors
    .toSorted((a, b) => IMPACTS.indexOf(a.impact) - IMPACTS.indexOf(b.impact))
    .slice(0, MAX_ERRORS_IN_FEEDBACK);
  const counts = IMPACTS.map(
    (name) => `${kept.filter(({ impact }) => impact === name).length} ${name}`,
  );
  return [
    `<!--KIVOSTRELL_CONTEXT:{"appId":"${appId}"}-->`,
    '',
    `[Runtime Validation Feedback — Round ${round}/${MAX_RUNTIME_FIX_ROUNDS}]`,
    '',
    `**Runtime errors detected:** ${errors.length} total (${counts.join(', ')}) — blocker = blocks install, major = should fix, minor = cosmetic`,
    '',
    '## Errors',
    '',
    ...kept.flatMap(describeError),
    '## Rules',
    '- Fix ALL errors listed above, starting with blockers',
    '- Do NOT change layout, colors, or visual design',
    '- Do NOT remove working functionality',
    '- Save fixed files to `apps/{appId}/` and emit KIVO_APP_READY',
  ].join('\n');
}

function describeError(error: RuntimeValidationError, index: number): string[] {
  const { location, domSelector, sourceSnippet } = error;
  const place = location ? ` (line ${location.line}${location.col ? `:${location.col}` : ''})` : '';
  const fact = (label: string, text?: string) => (text ? [`- **${label}:** ${text}`] : []);
  return [
    `### ${index + 1}. [${error.impact.toUpperCase()}] ${error.category}${place}`,
    ...fact('Phase', error.phase),
    ...fact('Message', error.message),
    ...fact('Trigger', error.trigger),
    ...fact('Element', domSelector && `\`${domSelector}\``),
    ...fact('Expected vs Observed', error.expectedVsObserved),
    ...(sourceSnippet ? ['- **Source:**', '```', sourceSnippet, '```'] : []),
    ...fact('Fix', error.suggestedFix),
    ...fact('Patch scope', error.patchScope),
    '',
  ];
}
