import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pageScriptErrors } from '@kivostrell/kivoagent/files/syntax-errors';
import type { ValidateAction } from '../../../contracts/debug/check.ts';
import type { PageError } from '../../../contracts/debug/page-records.ts';
import { isAddressOfApp } from '../../app-content/address.ts';
import { resolveServedFolder } from '../../app-content/served-folder.ts';
import { readTextIfThere } from '../../core/read-text.ts';
import type { LivePage } from '../page/live-page.ts';
import { Finding } from './finding.ts';

const ENTRY_PAGE = 'index.html';
const SCRIPT_RULE = 'KIVO_RENDER_SCRIPT_ERROR';
const MAX_REPORTED_ERRORS = 10;
/** How long a page that has settled without content may still take to show some. */
const BLANK_GRACE_MS = 2_000;
/** The browser reports this as an uncaught error, but it is harmless. */
const BENIGN_ERROR = /^ResizeObserver loop/;

export async function validate(
  live: LivePage,
  { mode, html, profile }: ValidateAction,
): Promise<unknown> {
  if (mode !== 'syntax' && mode !== 'render')
    throw new Finding('VALIDATE_MODE_UNKNOWN', 'Use the mode "syntax" or "render"', {
      actual: mode,
    });
  const served = await readTextIfThere(join(resolveServedFolder(live.entry.appId), ENTRY_PAGE));
  const source = html ?? served;
  if (typeof source !== 'string')
    throw new Finding(
      'SYNTAX_CHECK_UNAVAILABLE',
      'Provide html as a string, or give the app an index.html',
    );

  const errors = pageScriptErrors(ENTRY_PAGE, source);
  if (errors.length > 0) {
    const [code, ruleId] =
      mode === 'syntax'
        ? (['SYNTAX_INVALID', 'KIVO_VALIDATE_SYNTAX'] as const)
        : (['RENDER_SCRIPT_ERROR', SCRIPT_RULE] as const);
    throw new Finding(code, 'Correct the syntax errors at the reported lines', {
      ruleId,
      actual: errors,
    });
  }
  // Other HTML is not run: it would work on the user's data.
  if (mode === 'syntax' || source !== served) return { checked: 'inline scripts' };
  await judgeLivePage(live, profile !== 'compat');
  return { checked: 'live page' };
}

async function judgeLivePage(live: LivePage, isStrict: boolean): Promise<void> {
  const { appId, page } = live.entry;
  if (!isAddressOfApp(appId, page.url)) {
    throw new Finding(
      'RENDER_FAILED',
      'The app\'s page did not load. Check again with baseline "clean"',
      { ruleId: 'KIVO_RENDER_ERROR' },
    );
  }
  const deadline = performance.now() + BLANK_GRACE_MS;
  for (;;) {
    await requireNoErrors(live, isStrict);
    if (!isStrict || (await live.hasContent())) return;
    if (performance.now() > deadline) {
      throw new Finding('RENDER_FAILED', 'Make the page render its content or an empty state', {
        ruleId: 'KIVO_RENDER_BLANK',
        actual: 'The page is blank',
      });
    }
    await sleep(100);
  }
}

async function requireNoErrors(live: LivePage, isStrict: boolean): Promise<void> {
  const errors = (await live.readHook('__kivostrell_errors')).filter(
    ({ type, msg }) => (isStrict || type === 'error') && !BENIGN_ERROR.test(msg),
  );
  const [first] = errors;
  if (!first) return;
  throw new Finding(
    'RENDER_SCRIPT_ERROR',
    'Fix the first error, then check again with baseline "clean"',
    {
      ruleId: SCRIPT_RULE,
      actual: [...new Set(errors.map(({ msg }) => msg))].slice(0, MAX_REPORTED_ERRORS),
      location: locate(live.entry.appId, first),
    },
  );
}

function locate(appId: string, { src, line }: PageError) {
  const file = src?.split(`/${appId}/`).at(-1);
  return file ? { file, ...(line && { line }) } : {};
}
