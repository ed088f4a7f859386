// Judges a page against the review rules, and repairs what needs no judgement.
import { byteLength, type ComplianceInput, findRuleBreaks } from './compliance-rules.ts';

export type { ComplianceInput };

interface Offset {
  start: number;
  end: number;
}

export interface ComplianceError {
  /** 1 to 16. */
  rule: number;
  severity: 'critical' | 'warning';
  message: string;
  line?: number;
  match?: string;
  suggestion?: string;
  autoFixable?: boolean;
  fix?: { from: string; to: string; offset: Offset };
}

export interface ComplianceValidation {
  errors: ComplianceError[];
  autoFixableCount: number;
  stats: { sizeBytes: number };
}

export interface ComplianceReport {
  level: 'compliant' | 'needs_adaptation' | 'minor_issues';
  engineVersion: string;
  issues: ComplianceError[];
  autoFixableCount: number;
  summary: { en: string; zh: string };
}

interface AutoFixResult {
  html: string;
  fixCount: number;
  appliedFixes: {
    rule: number;
    original: string;
    replacement: string;
    line: number;
    offset: Offset;
  }[];
  validation: ComplianceValidation;
}

export function validateCompliance(html: string, input: ComplianceInput): ComplianceValidation {
  const lineAt = createLineFinder(html);
  const errors = findRuleBreaks(html, input).map(
    ({ position: start, replacement: to, ...error }): ComplianceError => {
      if (start === undefined) return error;
      const from = error.match ?? '';
      const offset = { start, end: start + from.length };
      const fixable = to !== undefined && { autoFixable: true, fix: { from, to, offset } };
      return { ...error, line: lineAt(start), ...fixable };
    },
  );
  const autoFixableCount = errors.filter(({ fix }) => fix).length;
  return { errors, autoFixableCount, stats: { sizeBytes: byteLength(html) } };
}

/** The findings alone. A critical one blocks the install of an imported page. */
export const validateKivoHtml = (html: string, input: ComplianceInput): ComplianceError[] =>
  validateCompliance(html, input).errors;

function createLineFinder(text: string): (position: number) => number {
  const breaks = Array.from(text.matchAll(/\n/g), ({ index }) => index);
  return (position) => {
    let [low, high] = [0, breaks.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((breaks[middle] ?? 0) < position) low = middle + 1;
      else high = middle;
    }
    return low + 1;
  };
}

export function autoFixCompliance(page: string, input: ComplianceInput): AutoFixResult {
  const fixes = validateKivoHtml(page, input).flatMap(({ rule, line = 0, fix }) =>
    fix ? [{ rule, line, original: fix.from, replacement: fix.to, offset: fix.offset }] : [],
  );
  const appliedFixes: AutoFixResult['appliedFixes'] = [];
  let html = page;
  // From the end towards the start, so that the remaining positions stay valid.
  for (const fix of fixes.sort((a, b) => b.offset.start - a.offset.start)) {
    const { start, end } = fix.offset;
    if (end > (appliedFixes.at(-1)?.offset.start ?? Infinity)) continue;
    html = html.slice(0, start) + fix.replacement + html.slice(end);
    appliedFixes.push(fix);
  }
  const validation = validateCompliance(html, input);
  return { html, fixCount: appliedFixes.length, appliedFixes, validation };
}

export const buildComplianceReport = (html: string, input: ComplianceInput): ComplianceReport =>
  toComplianceReport(validateCompliance(html, input));

export function toComplianceReport(validation: ComplianceValidation): ComplianceReport {
  const { errors: issues, autoFixableCount } = validation;
  const hasCritical = issues.some(({ severity }) => severity === 'critical');
  const flawedLevel = hasCritical ? 'needs_adaptation' : 'minor_issues';
  return {
    level: issues.length === 0 ? 'compliant' : flawedLevel,
    engineVersion: '1.9.2',
    issues,
    autoFixableCount,
    summary: summarize(issues.length, autoFixableCount),
  };
}

function summarize(count: number, fixable: number): ComplianceReport['summary'] {
  if (count === 0) {
    return {
      en: 'This app is fully compliant with the current specification.',
      zh: '此应用完全符合当前规范。',
    };
  }
  const [en, zh] =
    fixable > 0
      ? ['Click "Request Adaptation" to let AI fix them.', '点击「请求适配」让 AI 帮你修正。']
      : ['Manual adaptation required.', '需要手动适配。'];
  return {
    en: `This app has ${count} issue${count === 1 ? '' : 's'} (${fixable} auto-fixable). ${en}`,
    zh: `此应用有 ${count} 个不符合当前规范的地方（${fixable} 个可自动修复）。${zh}`,
  };
}
