// A static scan of an app's page for code that escapes the sandbox or breaks the state runtime.
// It works by pattern, quirks included: agents are given these labels and counts, so keep them stable.
import { messageOf } from '../message-of.ts';

export interface Violation {
  label: string;
  count: number;
}

/** An app with `code/` and `spec/` folders; the maps go from path to text. */
interface V2ScanInputs {
  html: string;
  codeFiles?: Record<string, string>;
  specFiles?: Record<string, string>;
}

type Check = [pattern: RegExp | ((html: string) => number), label: string];

const SCRIPT_CHECKS: Check[] = [
  [/\beval\s*\(/g, 'eval()'],
  [/new\s+Function\s*\(/g, 'new Function()'],
  [/window\.open\s*\(/g, 'window.open()'],
  [/window\.location\s*[=.]/g, 'window.location'],
  [/location\.href\s*=/g, 'location.href'],
  [/location\.assign\s*\(/g, 'location.assign()'],
  [/location\.replace\s*\(/g, 'location.replace()'],
  [/\blet\s+state\s*=/g, 'let state redeclared'],
  [/\bvar\s+state\s*=/g, 'var state redeclared'],
  [/\bconst\s+state\s*=/g, 'const state redeclared'],
  [/function\s+mutateState/g, 'mutateState redeclared'],
  [/\bconst\s+QV\s*=/g, 'QV redeclared'],
];

/** Looks at each tag once: one expression for all of it takes quadratic time on unclosed tags. */
function reference(tag: string, attribute: string, value: string) {
  const start = new RegExp(`<${tag}\\s`, 'i');
  const address = new RegExp(`${attribute}\\s*=\\s*["']${value}`, 'i');
  return (html: string) =>
    html.split('>').filter((part) => {
      const at = part.search(start);
      return at >= 0 && address.test(part.slice(at + tag.length + 2));
    }).length;
}
const WEB_ADDRESS = 'https?://';
const OUTSIDE_PACKAGE = '(?!\\.?\\.?/?(?:code|icons|assets)/)(?:https?:|/|file:|data:)';
const ALLOWED_FOLDERS = '(v2 allows only ./code/ ./assets/ ./icons/)';

const FORM_CHECK: Check = [
  reference('form', 'action', WEB_ADDRESS),
  '<form action="http..."> external submit',
];
const HTML_CHECKS: Check[] = [
  [reference('script', 'src', WEB_ADDRESS), '<script src="http..."> external script'],
  [reference('link', 'href', WEB_ADDRESS), '<link href="http..."> external stylesheet'],
  FORM_CHECK,
];
const V2_HTML_CHECKS: Check[] = [
  [
    reference('script', 'src', OUTSIDE_PACKAGE),
    `<script src=…> external/unsafe script ${ALLOWED_FOLDERS}`,
  ],
  [
    reference('link', 'href', OUTSIDE_PACKAGE),
    `<link href=…> external/unsafe stylesheet ${ALLOWED_FOLDERS}`,
  ],
  FORM_CHECK,
];

const V2_STATE_LABELS = {
  rawStorage: 'raw localStorage for app state (R3) — use initState/mutateState',
  assignment: 'direct state.xxx = assignment (R2) — use mutateState()',
};
const PAGE_STATE_LABELS = {
  rawStorage: `${V2_STATE_LABELS.rawStorage}; raw localStorage is only allowed for UI hints (theme, language, sidebar, viewMode, fontSize, etc.)`,
  assignment:
    'direct state.xxx = assignment (R2) — use `await mutateState({ key: value })` instead; direct assignment bypasses persistence and reactive updates',
};

const UI_HINT_KEY =
  /^(?:(?:theme|lang|language|locale|colormode|sidebar|viewmode|fontsize|darkmode)(?:$|[-:._])|ui[-:._])/i;

/** The text after a quote. An alternative for each character would overflow on a large image. */
const textAfter = (quote: string) => `${quote}([^${quote}\\\\]*(?:\\\\.[^${quote}\\\\]*)*)`;
const QUOTES = ["'", '"', '`'] as const;
const [SINGLE, DOUBLE, TEMPLATE] = QUOTES.map((quote) => textAfter(quote) + quote);
const STORAGE_CALL = new RegExp(
  `localStorage\\.(?:setItem|getItem|removeItem)\\s*\\(\\s*(?:${SINGLE}|${DOUBLE}|${TEMPLATE}|[^\\s'"\`])`,
  'gs',
);

export function scanViolations(html: string): Violation[] {
  const violations = [
    ...scanScript(extractScriptContent(html), PAGE_STATE_LABELS),
    ...applyChecks(HTML_CHECKS, html),
  ];
  const summary = violations.length > 0 ? ` (${formatViolationSummary(violations)})` : '';
  console.log(`[scan-violations] scanViolations: ${tally(violations)} total hits${summary}`);
  return violations;
}

export function scanViolationsMulti({
  html,
  codeFiles = {},
  specFiles = {},
}: V2ScanInputs): Violation[] {
  const scripts = Object.entries(codeFiles).map(([path, text]) => {
    if (/\.m?js$/i.test(path)) return text;
    return /\.html?$/i.test(path) ? extractScriptContent(text) : '';
  });
  const script = [extractScriptContent(html), ...scripts].filter((text) => text.trim()).join('\n');
  const violations = [
    ...scanScript(script, V2_STATE_LABELS),
    ...applyChecks(V2_HTML_CHECKS, html),
    ...Object.entries(specFiles).flatMap(([path, text]) => checkSpecFile(path, text)),
  ];
  console.log(`[scan-violations] scanViolationsMulti: ${tally(violations)} hits`);
  return violations;
}

export const formatViolationSummary = (violations: Violation[]): string =>
  violations.map(({ label, count }) => `${label} x${count}`).join(', ');

export const formatViolationLines = (violations: Violation[]): string =>
  violations.map(({ label, count }) => `- ${label} ×${count}`).join('\n');

function scanScript(script: string, labels: typeof V2_STATE_LABELS): Violation[] {
  // What is never closed is matched too, or it would be searched again from each later opening.
  const withStrings = script
    .replace(/\/\/.*/g, '')
    .replace(/\/\*[\s\S]*?(\*\/|$)/g, (comment, end) => (end ? '' : comment));
  const cleaned = QUOTES.reduce(
    (text, quote) =>
      text.replace(new RegExp(`${textAfter(quote)}(${quote}|\\\\?$)`, 'gs'), (found, _text, end) =>
        end === quote ? `${quote}_str_${quote}` : found,
      ),
    withStrings,
  );
  const rawStorageCalls = [...withStrings.matchAll(STORAGE_CALL)].filter(
    ([, single, double, template]) =>
      !UI_HINT_KEY.test(single ?? double ?? template ?? '') || template?.includes('${'),
  );
  // Without the state runtime, `state` is just a variable of the page.
  const usesStateRuntime = /\b(?:initState|mutateState)\s*\(/.test(cleaned);
  const assignment: Check = [/(?<![\w.])state(?:\.\w+)+\s*=(?!=)/g, labels.assignment];
  return [
    ...applyChecks(SCRIPT_CHECKS, cleaned),
    ...found(labels.rawStorage, rawStorageCalls.length),
    ...(usesStateRuntime ? applyChecks([assignment], cleaned) : []),
  ];
}

function checkSpecFile(path: string, text: string): Violation[] {
  try {
    JSON.parse(text);
    return [];
  } catch (error) {
    return found(`spec file malformed: ${path} (${messageOf(error)})`, 1);
  }
}

function extractScriptContent(html: string): string {
  const scripts: string[] = [];
  const [opening, closing] = [/<script[^>]*(?:>|$)/gi, /<\/script>/gi];
  while (opening.test(html)) {
    closing.lastIndex = opening.lastIndex;
    const end = closing.exec(html);
    if (!end) break;
    scripts.push(html.slice(opening.lastIndex, end.index));
    opening.lastIndex = closing.lastIndex;
  }
  return scripts.join('\n');
}

const applyChecks = (checks: Check[], text: string) =>
  checks.flatMap(([pattern, label]) => {
    const count = typeof pattern === 'function' ? pattern(text) : text.match(pattern)?.length;
    return found(label, count ?? 0);
  });

const found = (label: string, count: number): Violation[] => (count > 0 ? [{ label, count }] : []);

const tally = (violations: Violation[]) =>
  `${violations.length} types, ${violations.reduce((sum, { count }) => sum + count, 0)}`;
