// Judges a patch by its text alone: its risk, the selectors that it touches, and how to undo it.
import type { Patch, PreviewOptions, PreviewResult } from '../../contracts/debug/preview.ts';

const MAX_SELECTORS = 20;
const WIDE_SELECTORS = ['body', 'html', '*'];
const analyzeAll = { risk: true, blast_radius: true, rollback: true };

type Verdict = PreviewResult['verdicts'][number];

const warning = (ruleId: string, msg: string): Verdict => ({ ruleId, severity: 'warn', msg });

const scriptRules: [RegExp, Verdict][] = [
  [
    /eval\s*\(|new\s+Function\s*\(/,
    {
      ruleId: 'KIVO_SANDBOX_EVAL_FORBIDDEN',
      severity: 'error',
      msg: 'Patch contains eval() or new Function() — forbidden in sandbox',
    },
  ],
  [
    /document\.write\s*\(/,
    warning('KIVO_DOCUMENT_WRITE_FORBIDDEN', 'document.write() can break React and Vue rendering'),
  ],
  [
    /(?:local|session)Storage\.clear\s*\(/,
    warning('STORAGE_CLEAR_DETECTED', 'Patch clears storage — may lose user data'),
  ],
  [
    /(?:window\.location|location\.href)\s*=/,
    warning('NAVIGATION_DETECTED', 'Patch triggers navigation — app may reload unexpectedly'),
  ],
];

export function previewPatch({
  patch,
  dry_run,
  analyze = analyzeAll,
}: PreviewOptions): PreviewResult {
  if (dry_run !== true) {
    const msg = 'debug.preview requires dry_run:true — it never writes to disk';
    return {
      ok: false,
      risk: 'high',
      verdicts: [{ ruleId: 'PREVIEW_DRY_RUN_REQUIRED', severity: 'error', msg }],
    };
  }
  const { selector = '', html = '', css = '', js, content = '' } = patch;
  const verdicts = scriptRules
    .filter(([pattern]) => pattern.test(js ?? content))
    .map(([, verdict]) => verdict);
  if (/<script/i.test(html)) {
    verdicts.push(
      warning(
        'INLINE_SCRIPT_IN_HTML_PATCH',
        'HTML patch contains <script> — verify no eval or forbidden APIs',
      ),
    );
  }
  const isWide = WIDE_SELECTORS.includes(selector);
  if (isWide)
    verdicts.push(
      warning('WIDE_SCOPE_SELECTOR', `Wide-scope selector "${selector}" affects entire document`),
    );

  const ok = verdicts.every(({ severity }) => severity !== 'error');
  const lesserRisk = verdicts.length > 0 ? 'mid' : 'low';
  if (verdicts.length === 0)
    verdicts.push({
      ruleId: 'PREVIEW_CLEAN',
      severity: 'info',
      msg: 'No issues detected in static analysis',
    });
  // Deleting the target undoes an insertion only; after any other patch it would destroy content.
  const rollback: Patch = { type: 'delete', target: selector, content: '' };
  const canRollBack = patch.type === 'insert' && selector !== '' && !isWide;
  return {
    ok,
    risk: !ok || isWide ? 'high' : lesserRisk,
    ...(analyze.blast_radius && { affected_selectors: extractSelectors(html + css) }),
    ...(analyze.rollback && canRollBack && { suggested_rollback: rollback }),
    verdicts,
  };
}

function extractSelectors(text: string): string[] {
  const valuesOf = (attribute: RegExp) =>
    [...text.matchAll(attribute)].map(([, value = '']) => value);
  const classes = valuesOf(/class=["']([^"']+)["']/g).flatMap((list) => list.match(/\S+/g) ?? []);
  const selectors = new Set([
    ...(text.match(/[.#][A-Za-z][\w-]*/g) ?? []),
    ...valuesOf(/id=["']([^"']+)["']/g).map((id) => `#${id}`),
    ...classes.map((name) => `.${name}`),
  ]);
  return [...selectors].slice(0, MAX_SELECTORS);
}
