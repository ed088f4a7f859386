// A review as the agent reads it.
import { isCritical, type ReviewResult, type ReviewViolation } from './review.ts';
import { MAX_REVIEW_ROUNDS } from './review-rules.ts';

const ANCHORS = "What's Correct (DO NOT TOUCH)";
const FIX_CRITICAL = `Fix the critical issues above. Do NOT modify anything listed in "What's Correct".`;

export function buildValidationFeedback(review: ReviewResult, round: number): string {
  const { validation, violations } = review;
  const describe = ({ rule_id, line, message, current, expected }: ReviewViolation) =>
    `**${rule_id}**${line ? ` (line ${line})` : ''}: ${message}` +
    (current && expected ? `\n   → Change \`${current}\` to \`${expected}\`` : '');
  return [
    `[Validation Feedback — Round ${round}/${MAX_REVIEW_ROUNDS}]`,
    '',
    `**Validation:** ${validation.critical_errors} critical, ${validation.warnings} warnings`,
    `**Error trend:** ${review.error_trend}`,
    '',
    ...section(ANCHORS, bullets(review.anchors)),
    ...section('Critical Issues (must fix)', numbered(violations.filter(isCritical).map(describe))),
    ...section('Warnings (should fix)', numbered(warningsOf(review).map(({ message }) => message))),
    ...section('Fix Instructions', bullets(review.fix_instructions)),
    '## Next Steps',
    FIX_CRITICAL,
    'Save the corrected files to your workspace (`apps/{appId}/kivo.json` + `apps/{appId}/index.html`).',
    'Then notify with `<!--KIVO_APP_READY:{"appId":"...","op":"..."}-->` marker.',
  ].join('\n');
}

export function buildReviewReport(review: ReviewResult): string {
  const { round, max_rounds, passed, error_trend, violations } = review;
  const { critical_errors, warnings, auto_fixable } = review.validation;
  const name = ({ rule_id, message }: ReviewViolation) => `**${rule_id}**: ${message}`;
  const describe = (violation: ReviewViolation) => {
    const { line, current, expected } = violation;
    const near = line ? ` (near line ${line})` : '';
    const change = `\n   - Find \`${current}\`${near} → change to \`${expected}\``;
    return name(violation) + (current && expected ? change : '');
  };
  const save = 'Save the corrected files to workspace and notify with KIVO_APP_READY marker.';
  return [
    '---',
    `schema_version: "${review.schema_version}"`,
    `task_id: "${review.task_id}"`,
    `round: ${round}`,
    `max_rounds: ${max_rounds}`,
    `passed: ${passed}`,
    `error_trend: "${error_trend}"`,
    '---',
    `# Review: Round ${round}/${max_rounds} — ${passed ? 'PASSED' : 'FAILED'}`,
    '',
    `**Validation:** ${critical_errors} critical, ${warnings} warnings, ${auto_fixable} auto-fixable`,
    `**Error trend:** ${error_trend}`,
    '',
    ...section(ANCHORS, bullets(review.anchors)),
    ...section(
      'Critical Issues (must fix to pass)',
      numbered(violations.filter(isCritical).map(describe)),
    ),
    ...section('Warnings (should fix)', numbered(warningsOf(review).map(name))),
    ...section(
      'Auto-Fixable (for reference)',
      auto_fixable > 0 ? [`- ${auto_fixable} issue(s) can be auto-fixed.`] : [],
    ),
    ...section('Fix Instructions', bullets(review.fix_instructions)),
    ...section('Next Steps', passed ? [] : [FIX_CRITICAL, save]),
  ].join('\n');
}

const warningsOf = ({ violations }: ReviewResult) => violations.filter((one) => !isCritical(one));
const section = (title: string, lines: string[]) =>
  lines.length > 0 ? [`## ${title}`, ...lines, ''] : [];
const bullets = (texts: string[]) => texts.map((text) => `- ${text}`);
const numbered = (texts: string[]) => texts.map((text, index) => `${index + 1}. ${text}`);
