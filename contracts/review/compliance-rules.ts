// The checks behind the sixteen review rules. A finding is critical only if the app cannot work
// safely with it; matters of style are warnings.
import { capabilityFor, listBridgeCalls } from '../guides/bridge-calls.ts';
import { MAX_PAGE_BYTES } from '../limits.ts';
import { type CodeRegion, findScriptCodeRegions } from '../markup/script-code.ts';
import { findRawTextEnd, readAttribute, type Tag, TagReader } from '../markup/tags.ts';
import { type BlockedCall, findBlockedCalls } from '../static-checks/blocked-calls.ts';
import { autoDetectSetup } from './detect-setup.ts';

export interface ComplianceInput {
  /** The app's accent colour. */
  color?: string;
  /** Missing or empty for an older app, which predates capabilities. */
  capabilities?: readonly string[];
  maxHtmlSize?: number;
}

interface Finding {
  rule: number;
  severity: 'critical' | 'warning';
  message: string;
  /** Where `match` starts. */
  position?: number;
  match?: string;
  suggestion?: string;
  /** Can replace `match` without any judgement. */
  replacement?: string;
}

interface Page {
  html: string;
  /** The page with everything but script code blanked out, so that positions stay the same. */
  code: string;
  /** Likewise for the content of style elements. */
  styles: string;
  tags: Tag[];
  input: ComplianceInput;
}

type Findings = Generator<Finding>;

const checks = [
  checkColors,
  checkLayout,
  checkElements,
  checkCapabilities,
  checkSize,
  checkBlockedCalls,
  checkCredentials,
];

export function findRuleBreaks(html: string, input: ComplianceInput): Finding[] {
  const page = readPage(html, input);
  return checks.flatMap((check) => [...check(page)]).sort((a, b) => a.rule - b.rule);
}

function readPage(html: string, input: ComplianceInput): Page {
  const tags: Tag[] = [];
  const styles: Range[] = [];
  const reader = new TagReader(html, { skipsComments: true });
  for (let tag = reader.next(); tag; tag = reader.next()) {
    if (tag.isClosing) continue;
    // The reader reuses its record.
    tags.push({ ...tag });
    if (tag.name !== 'style' && tag.name !== 'script') continue;
    const end = findRawTextEnd(html, tag.name, tag.end);
    reader.position = end < 0 ? html.length : end;
    if (tag.name === 'style') styles.push({ start: tag.end, end: reader.position });
  }
  const code: CodeRegion[] = [];
  findScriptCodeRegions(html, code);
  return { html, code: keepOnly(html, code), styles: keepOnly(html, styles), tags, input };
}

type Range = { start: number; end: number };

const keepOnly = (text: string, ranges: Range[]) =>
  ranges
    .map(({ start, end }, index) => {
      const gap = start - (ranges[index - 1]?.end ?? 0);
      return ' '.repeat(gap) + text.slice(start, end);
    })
    .join('');

function* findEach(text: string, pattern: RegExp, finding: Finding): Findings {
  for (const { 0: match, index } of text.matchAll(pattern)) {
    yield { ...finding, match, position: index };
  }
}

const warning = (rule: number, message: string, suggestion?: string): Finding => ({
  rule,
  severity: 'warning',
  message,
  suggestion,
});

const critical = (rule: number, message: string, suggestion?: string): Finding => ({
  ...warning(rule, message, suggestion),
  severity: 'critical',
});

function* checkColors({ styles, input }: Page): Findings {
  const literal = /((?:^|[{;\s])(?:color|background(?:-color)?)\s{0,9}:\s{0,9})(#[\da-f]{3,8})\b/gi;
  for (const { 1: before = '', 2: match = '', index } of styles.matchAll(literal)) {
    const isAccent = match.toLowerCase() === input.color?.toLowerCase();
    yield {
      ...warning(1, `The colour ${match} is not a CSS variable`, 'a variable declared on :root'),
      match,
      position: index + before.length,
      ...(isAccent && { replacement: `var(--kivo-accent, ${match})` }),
    };
  }
  const followsSystem = warning(8, "The page follows the system's theme, not the desktop's");
  yield* findEach(styles, /prefers-color-scheme/g, followsSystem);
}

function* checkLayout({ styles, tags }: Page): Findings {
  for (const { 1: selector = '', 2: body = '', index: position } of findStyleRules(styles)) {
    const has = (pattern: RegExp) => pattern.test(body);
    const isFixed = has(/position\s*:\s*fixed/);
    const at = { match: selector.trim(), position: position + selector.search(/\S|$/) };
    if (isFixed && /\b(?:nav|aside|sidebar)\b/.test(selector) && has(/\bleft\s*:\s*0/)) {
      if (!has(/\bright\s*:\s*0|\bwidth\s*:\s*100/))
        yield { ...warning(2, 'Navigation stands in a column on the left', 'top tabs'), ...at };
    }
    const width = Number(/(?:^|[;\s])(?:min-)?width\s*:\s*(\d+)px/.exec(body)?.[1]);
    if (width > 1024) {
      yield { ...warning(7, `A width of ${width}px exceeds the window`, 'max-width'), ...at };
    }
    if (isFixed && has(/z-index\s*:\s*214748\d{4}/)) {
      yield { ...warning(16, "A layer covers the desktop's own buttons in the page"), ...at };
    }
  }
  const hasControls = tags.some(({ name }) => name === 'button' || name === 'a');
  if (hasControls && styles.trim() && !/:(?:hover|focus)/.test(styles)) {
    yield warning(9, 'Controls have no hover or focus styles', ':hover and :focus-visible rules');
  }
}

const findStyleRules = (styles: string) => styles.matchAll(/(?<=^|[{}])([^{}]*)\{([^{}]*)\}/g);

/** Except for links that do nothing, such as `javascript:void(0)`. */
const scriptAddress = /^\s*javascript:(?!\s*(?:(?:void\s*(?:0|\(\s*0\s*\))|;)[\s;]*)?$)/i;
const remoteAddress = /^\s*(?:https?:)?\/\//i;

function* checkElements({ html, styles, tags }: Page): Findings {
  const remote = critical(3, 'Code is loaded from the web', 'a local file or a shared library');
  yield* findEach(styles, /@import\s+(?:url\(\s*)?["']?(?:https?:)?\/\/[^\s"');]*/gi, remote);
  for (const tag of tags) {
    const read = (name: string) => readAttribute(html, tag, name);
    const at = { match: html.slice(tag.start, tag.end), position: tag.start };
    const isStylesheet = tag.name === 'link' && /stylesheet/i.test(read('rel') ?? '');
    const source = tag.name === 'script' ? read('src') : isStylesheet ? read('href') : '';
    if (remoteAddress.test(source ?? '')) yield { ...remote, ...at };
    if (tag.name === 'iframe' && read('sandbox')?.includes('allow-same-origin')) {
      yield { ...warning(4, 'allow-same-origin lets a frame lift its own sandbox'), ...at };
    }
    if (['href', 'src', 'action'].some((name) => scriptAddress.test(read(name) ?? ''))) {
      yield { ...critical(11, 'A javascript: URL', 'a button with an event listener'), ...at };
    }
    if (tag.name === 'img' && read('alt') === undefined) {
      const replacement = `${at.match.slice(0, 4)} alt=""${at.match.slice(4)}`;
      yield { ...warning(13, 'An image has no alt attribute'), ...at, replacement };
    }
  }
}

const browserFeatures: [pattern: RegExp, capabilities: string[]][] = [
  [/\bgetUserMedia\s*\(/g, ['camera', 'microphone']],
  [/\bnavigator\.geolocation\b/g, ['location']],
  [/\brequestFullscreen\b/g, ['fullscreen']],
];

const loopbackAddress = /(?<=['"`])(?:http|ws)s?:\/\/(?:localhost|127\.0\.0\.1)\b/;

function* checkCapabilities({ html, code, input: { capabilities = [] } }: Page): Findings {
  if (capabilities.length === 0) return;
  const declaresOneOf = (names: readonly string[]) =>
    names.some((name) => capabilities.includes(name));
  for (const call of listBridgeCalls()) {
    const written = `kivostrell.${call.member}(`;
    const isSavedState = call.member === 'storage.set' && !code.includes(written);
    const match = isSavedState ? 'mutateState(' : written;
    const position = code.indexOf(match);
    const lacking = call.requirements.find((names) => !declaresOneOf(names));
    if (position < 0 || !lacking) continue;
    const name = capabilityFor(call) ?? lacking[0];
    const message = `${match}) needs the capability "${name}" in manifest.json`;
    const rule = call.member.startsWith('auth.') ? 15 : 5;
    yield { ...critical(rule, message, `the same call, with "${name}" declared`), match, position };
  }
  const local = loopbackAddress.exec(html);
  const connects = /\bkivostrell\.(?:http\.fetch|ws\.connect)\(/.test(code);
  if (local && connects && !declaresOneOf(['local_network'])) {
    const message = `Calling ${local[0]} needs the capability "local_network" in manifest.json`;
    yield { ...critical(5, message), match: local[0], position: local.index };
  }
  const webService = autoDetectSetup(html).services.find(({ url }) => url !== 'local');
  if (webService && !declaresOneOf(['network', 'local_network', 'lan_network'])) {
    yield warning(5, `The page calls ${webService.name} without the capability "network"`);
  }
  for (const [pattern, names] of browserFeatures.filter(([, names]) => !declaresOneOf(names))) {
    const message = `The browser refuses this unless the manifest declares "${names.join('" or "')}"`;
    yield* findEach(code, pattern, warning(6, message));
  }
}

function* checkSize({ html, input: { maxHtmlSize = MAX_PAGE_BYTES } }: Page): Findings {
  const size = byteLength(html);
  if (size > maxHtmlSize)
    yield critical(10, `The page has ${size} bytes of ${maxHtmlSize} allowed`);
}

export const byteLength = (text: string) => new TextEncoder().encode(text).length;

function* checkBlockedCalls({ html }: Page): Findings {
  for (const { name, position, match } of findBlockedCalls(html)) {
    const finding = critical(12, 'This call is not allowed in an app', REPLACEMENTS[name]);
    yield { ...finding, position, match };
  }
}

const REPLACEMENTS: Record<BlockedCall['name'], string> = {
  'eval()': 'a table of functions or a parser',
  'new Function()': 'a table of functions or a parser',
  'window.open()': 'a dialog or a view inside the app',
  'location.href': 'showing and hiding views',
  'location.assign()': 'showing and hiding views',
  'location.replace()': 'showing and hiding views',
};

function* checkCredentials({ html }: Page): Findings {
  yield* findEach(
    html,
    /(?:storage\.set|localStorage\.setItem)\(\s*['"`][\w.-]{0,40}(?:api[_-]?key|password|secret|(?:access|auth|api)[_-]?token)['"`]/gi,
    critical(14, 'A credential is stored unencrypted', 'kivostrell.auth.setSecret('),
  );
}
