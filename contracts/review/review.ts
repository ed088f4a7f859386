// One review round over a page: its violations, and whether the agent is making progress.
import {
  type ComplianceError,
  type ComplianceInput,
  type ComplianceReport,
  type ComplianceValidation,
  toComplianceReport,
  validateCompliance,
} from './compliance.ts';
import {
  MAX_REVIEW_ROUNDS,
  PIPELINE_SCHEMA_VERSION,
  REVIEW_RULE_IDS,
  RULE_PASS_TEXTS,
  SIZE_RULE,
} from './review-rules.ts';

export interface ReviewViolation {
  rule_id: string;
  severity: ComplianceError['severity'];
  message: string;
  line?: number;
  current: string;
  expected: string;
}

export interface ReviewResult {
  schema_version: string;
  task_id: string;
  round: number;
  max_rounds: number;
  passed: boolean;
  error_trend: 'improving' | 'worsening' | 'stable' | 'stagnant';
  validation: { critical_errors: number; warnings: number; auto_fixable: number; passed: boolean };
  /** What is right already and must not be touched. */
  anchors: string[];
  violations: ReviewViolation[];
  fix_instructions: string[];
}

type ReviewDecision =
  | { action: 'deliver' }
  | { action: 'fallback'; reason: string }
  | { action: 'review'; round: number };

export function reviewPackage(
  taskId: string,
  html: string,
  manifest: Record<string, unknown>,
  { maxHtmlSize }: Pick<ComplianceInput, 'maxHtmlSize'> = {},
  round = 1,
  previousReview?: ReviewResult,
): ReviewResult {
  const { color, capabilities } = manifest;
  const validation = validateCompliance(html, {
    color: typeof color === 'string' ? color : undefined,
    capabilities: Array.isArray(capabilities) ? capabilities : undefined,
    maxHtmlSize,
  });
  const violations = validation.errors.map(toReviewViolation);
  const criticalCount = violations.filter(isCritical).length;
  const passed = criticalCount === 0;
  return {
    schema_version: PIPELINE_SCHEMA_VERSION,
    task_id: taskId,
    round,
    max_rounds: MAX_REVIEW_ROUNDS,
    passed,
    error_trend: computeErrorTrend(criticalCount, previousReview),
    validation: {
      critical_errors: criticalCount,
      warnings: violations.length - criticalCount,
      auto_fixable: validation.autoFixableCount,
      passed,
    },
    anchors: buildReviewAnchors(validation, toComplianceReport(validation)),
    violations,
    fix_instructions: buildFixInstructions(violations),
  };
}

export const isCritical = ({ severity }: Pick<ReviewViolation, 'severity'>) =>
  severity === 'critical';

function computeErrorTrend(
  criticalCount: number,
  previous?: ReviewResult,
): ReviewResult['error_trend'] {
  const before = previous?.validation.critical_errors;
  if (before === undefined) return 'stable';
  if (criticalCount === before) return before === 0 ? 'stable' : 'stagnant';
  return criticalCount < before ? 'improving' : 'worsening';
}

const shouldFallback = ({ round, max_rounds, error_trend }: ReviewResult): boolean =>
  round >= max_rounds || error_trend === 'worsening' || error_trend === 'stagnant';

export function decideReviewAction(review: ReviewResult): ReviewDecision {
  if (review.passed) return { action: 'deliver' };
  if (shouldFallback(review)) return { action: 'fallback', reason: explainFallback(review) };
  return { action: 'review', round: review.round + 1 };
}

function explainFallback({ round, max_rounds, error_trend, validation }: ReviewResult): string {
  if (round >= max_rounds) return `Max review rounds (${max_rounds}) exhausted`;
  return error_trend === 'stagnant'
    ? `Error trend stagnant — AI stuck on ${validation.critical_errors} critical errors`
    : `Error trend worsening (${validation.critical_errors} critical errors)`;
}

function toReviewViolation(error: ComplianceError): ReviewViolation {
  const { rule, severity, message, line, fix, match, suggestion } = error;
  return {
    rule_id: `rule-${rule}-${REVIEW_RULE_IDS[rule] ?? `rule-${rule}`}`,
    severity,
    message,
    line,
    current: fix?.from ?? match ?? '',
    expected: fix?.to ?? suggestion ?? '(see KIVOAPP_SPEC.md)',
  };
}

function buildReviewAnchors(
  { errors, stats: { sizeBytes } }: ComplianceValidation,
  { level }: ComplianceReport,
): string[] {
  const size = sizeBytes > 0 ? ` (${Math.round(sizeBytes / 1024)}KB)` : '';
  const anchors = Object.entries(RULE_PASS_TEXTS)
    .filter(([number]) => !errors.some(({ rule }) => rule === Number(number)))
    .map(([number, text]) => (Number(number) === SIZE_RULE ? text + size : text));
  return level === 'compliant' ? [...anchors, 'Overall compliance is good'] : anchors;
}

function buildFixInstructions(violations: ReviewViolation[]): string[] {
  const groups = Map.groupBy(violations.filter(isCritical), ({ rule_id }) => rule_id);
  return [...groups].flatMap(([ruleId, group]) => instructionsFor(ruleId, group));
}

function instructionsFor(ruleId: string, group: ReviewViolation[]): string[] {
  const change = ({ line, current, expected }: ReviewViolation) =>
    `  → ${line ? `Line ${line}` : 'Location unknown'}: change \`${current}\` to \`${expected}\``;
  if (ruleId.includes('hardcoded-colors')) {
    return [
      `Replace ${group.length} hardcoded color values with CSS variables. Each occurrence: change the literal value to the corresponding var(--kivo-xxx). Do NOT change anything else on those lines.`,
      ...group.filter(({ line, current, expected }) => line && current && expected).map(change),
    ];
  }
  if (ruleId.includes('left-sidebar')) {
    return [
      'Remove or replace the left-side navigation. Use top tabs or right-side panel instead.',
    ];
  }
  if (ruleId.includes('external-resources')) {
    return [
      `Inline ${group.length} external resource(s). Move CSS/JS into <style>/<script> tags, convert external images to inline SVG or data URIs.`,
      ...group.flatMap(({ current }) =>
        current ? `  → Remove external reference: \`${current}\`` : [],
      ),
    ];
  }
  if (ruleId.includes('credential-storage')) {
    return [
      'Move credential storage from kivostrell.storage to kivostrell.auth.setSecret(). See KIVOAPP_SPEC.md Rule 14.',
    ];
  }
  return [`Fix ${group.length} violation(s) of ${ruleId}:`, ...group.map(change)];
}
