import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { DocError, DocOptions, DocResult } from '../../contracts/debug/rule-docs.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { ownValue } from '../../contracts/records.ts';
import { chooseLocale } from '../../contracts/texts/choose-locale.ts';
import { BUILTIN_DOCS } from './builtin-docs.ts';
import { snapDownToCharBoundary } from './utf8.ts';

const EXCERPT_MAX_BYTES = 2048;
const FULL_PAGE_BYTES = 8192;
const RULE_PACK_VERSION = '1.0.0-phase1';
const RULE_ID_RE = /^[A-Z0-9_]{1,128}$/;

const docsFolder = new URL('../../resources/rule-docs/', import.meta.url);

export function resolveRuleDoc(options: DocOptions, folder = docsFolder): DocResult | DocError {
  const { ruleId, level, locale, page = '0' } = options;
  if (!RULE_ID_RE.test(ruleId))
    return notFound(`Invalid ruleId format: "${ruleId}". Must match ${RULE_ID_RE.source}`);
  const text =
    readDocFile(folder, ruleId) ?? ownValue(BUILTIN_DOCS, ruleId)?.[chooseLocale(null, [locale])];
  if (text === undefined) return notFound(`No documentation found for ruleId: ${ruleId}`);

  const etag = createHash('md5')
    .update(text + RULE_PACK_VERSION)
    .digest('hex')
    .slice(0, 8);
  const found = { ok: true, ruleId, version: RULE_PACK_VERSION, etag } as const;
  const bytes = Buffer.from(text);
  if (level === 'excerpt') {
    const end = snapDownToCharBoundary(bytes, EXCERPT_MAX_BYTES);
    const suffix = end < bytes.length ? '\n…[use level:"full" for complete doc]' : '';
    return { ...found, level, content: bytes.toString('utf8', 0, end) + suffix };
  }
  if (typeof page !== 'string' || !/^(?:0|[1-9]\d{0,9})$/.test(page)) {
    const msg = `Invalid page cursor: "${page}". Must be a non-negative decimal byte offset.`;
    return { ok: false, errorCode: 'DOC_LEVEL_UNKNOWN', msg };
  }
  const start = snapDownToCharBoundary(bytes, Number(page));
  const end = snapDownToCharBoundary(bytes, start + FULL_PAGE_BYTES);
  const content = bytes.toString('utf8', start, end);
  return { ...found, level: 'full', content, ...(end < bytes.length && { nextPage: `${end}` }) };
}

function notFound(msg: string): DocError {
  return {
    ok: false,
    errorCode: 'DOC_RULE_NOT_FOUND',
    msg,
    knownRuleIds: Object.keys(BUILTIN_DOCS),
  };
}

function readDocFile(folder: URL, ruleId: string): string | undefined {
  try {
    return readFileSync(new URL(`${ruleId}.md`, folder), 'utf8');
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code !== 'ENOENT' && code !== 'ENOTDIR')
      console.warn(`[doc-resolver] failed to read rule-doc ${ruleId}: ${messageOf(error)}`);
    return undefined;
  }
}
