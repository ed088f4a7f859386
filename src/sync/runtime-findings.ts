// Turns what a validation frame observed into findings for the agent.
import {
  RUNTIME_VALIDATION_CONSTANTS,
  type RuntimeValidationError,
} from '../../contracts/review/runtime-feedback.ts';
import type { CapturedError, RvResultData } from './capture-prelude.ts';

type Violation = RvResultData['csp'][number];

const { BLANK_SCREEN_MIN_TEXT_LENGTH } = RUNTIME_VALIDATION_CONSTANTS;
const SNIPPET_CONTEXT_LINES = 5;
const INIT_LINE_BOUND = 50;
const onLoad = { confidence: 'high', trigger: 'initial load' } as const;
const initFailure = {
  ...onLoad,
  category: 'init_failed',
  impact: 'blocker',
  phase: 'init',
  patchScope: 'script:init',
} as const;

export const NO_ANSWER: RuntimeValidationError = {
  ...initFailure,
  message: 'The page stopped responding while it loaded',
  suggestedFix: 'Look for an endless loop or a long computation that runs at start-up',
};

const NO_STATE: RuntimeValidationError = {
  ...initFailure,
  message: 'window.state is undefined after init timeout — initState() was never called or threw',
  expectedVsObserved: 'Expected: state = {...}, Observed: state = undefined',
  suggestedFix: 'Ensure initState({ ... }) is called at the top of your script, before render()',
};

/** The lines of `data.errors` are lines of `html`. */
export function processCollectedData(data: RvResultData, html: string): RuntimeValidationError[] {
  const findings = [
    ...data.errors.map((error) => scriptFinding(error, html)),
    ...data.csp.map(policyFinding),
  ];
  // A blocker explains whatever follows from it.
  if (findings.some(({ impact }) => impact === 'blocker')) return findings;
  if (data.stateType === 'undefined') return [...findings, NO_STATE];
  const isBlank = data.bodyTextLength < BLANK_SCREEN_MIN_TEXT_LENGTH && !data.hasInteractive;
  return isBlank ? [...findings, blankFinding(data.bodyTextLength)] : findings;
}

function scriptFinding(
  { message, line, col }: CapturedError,
  html: string,
): RuntimeValidationError {
  const place = line > 0 && { location: { line, col }, sourceSnippet: extractSnippet(html, line) };
  const common = { ...onLoad, message, ...place };
  if (message.includes('SyntaxError')) {
    return {
      ...common,
      category: 'syntax_error',
      impact: 'blocker',
      phase: 'parse',
      suggestedFix: `Fix the JavaScript syntax error at line ${line || '?'}`,
      patchScope: 'script:general',
    };
  }
  return {
    ...common,
    category: 'runtime_error',
    impact: 'major',
    phase: line > 0 && line < INIT_LINE_BOUND ? 'init' : 'async',
    suggestedFix: `Fix the runtime error: ${message.slice(0, 100)}`,
    patchScope: 'script:init',
  };
}

export const describeViolation = ({ directive, blocked }: Violation) =>
  `CSP violation: ${directive} blocked ${blocked}`;

const policyFinding = (violation: Violation): RuntimeValidationError => ({
  category: 'csp_violation',
  impact: 'major',
  confidence: 'high',
  phase: 'init',
  message: describeViolation(violation),
  suggestedFix: `Remove or replace the blocked resource. Directive: ${violation.directive}`,
  patchScope: 'script:general',
});

const blankFinding = (textLength: number): RuntimeValidationError => ({
  ...onLoad,
  category: 'blank_screen',
  impact: 'blocker',
  confidence: 'medium',
  phase: 'render',
  message: `Blank screen: body text length = ${textLength} (min: ${BLANK_SCREEN_MIN_TEXT_LENGTH}), no interactive elements`,
  expectedVsObserved: 'Expected: visible UI with text/buttons, Observed: empty or near-empty body',
  suggestedFix:
    'Ensure render() produces visible HTML content. Check that render is called after initState and the template contains actual elements.',
  patchScope: 'script:render',
});

function extractSnippet(html: string, line: number): string {
  const lines = html.split('\n');
  if (line > lines.length) return '';
  const first = Math.max(1, line - SNIPPET_CONTEXT_LINES);
  return lines
    .slice(first - 1, line + SNIPPET_CONTEXT_LINES)
    .map((text, index) => `${first + index === line ? '>>>' : '   '} ${first + index}: ${text}`)
    .join('\n');
}
