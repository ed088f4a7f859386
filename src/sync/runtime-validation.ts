// Runs a self-contained app page in a hidden frame without an origin, and reports its first seconds.
// The frame has no bridge and no libraries; apps made of files are tried by `main/app-delivery`.
import { z } from 'zod';
import { buildAppCspMeta } from '../../contracts/page-runtime/page-policy.ts';
import { placeInHead } from '../../contracts/page-runtime/place-in-head.ts';
import { stripReservedIdentifiers } from '../../contracts/page-runtime/reserved-identifiers.ts';
import { generateRuntimeScriptBlock } from '../../contracts/page-runtime/state-runtime.ts';
import {
  RUNTIME_VALIDATION_CONSTANTS,
  type RuntimeValidationError,
  type RuntimeValidationResult,
} from '../../contracts/review/runtime-feedback.ts';
import {
  generateFontStyleBlock,
  generateThemeStyleBlock,
  generateToolkitStyleBlock,
} from '../../contracts/theme/style-blocks.ts';
import { logRuntimeError } from '../log-client.ts';
import { ERROR_CAPTURE_PRELUDE, type RvResultData } from './capture-prelude.ts';
import { describeViolation, NO_ANSWER, processCollectedData } from './runtime-findings.ts';

const { ERROR_COLLECT_DELAY_MS, INIT_TIMEOUT_MS } = RUNTIME_VALIDATION_CONSTANTS;
const MIN_PAGE_LENGTH = 50;
const SAFETY_MARGIN_MS = 3_000;

/** The page under test can post anything. */
const resultSchema = z.object({
  errors: z.array(
    z.object({
      kind: z.enum(['js_error', 'promise_rejection']),
      message: z.string(),
      line: z.number(),
      col: z.number(),
      stack: z.string(),
    }),
  ),
  csp: z.array(z.object({ directive: z.string(), blocked: z.string(), policy: z.string() })),
  stateType: z.string(),
  bodyTextLength: z.number(),
  hasInteractive: z.boolean(),
});

export async function runtimeValidation(
  html: string,
  appId: string,
): Promise<RuntimeValidationResult> {
  const startedAt = performance.now();
  const errors = html.length < MIN_PAGE_LENGTH ? [] : await findErrors(html, appId);
  const durationMs = Math.round(performance.now() - startedAt);
  console.log(`[runtime-validation] ${appId}: ${errors.length} errors in ${durationMs}ms`);
  return { appId, passed: errors.length === 0, errors, durationMs };
}

async function findErrors(html: string, appId: string): Promise<RuntimeValidationError[]> {
  const { text, toPageLine } = assembleDocument(html);
  const frame = renderHiddenIframe(text);
  const data = await waitAndCollect(frame).finally(() => frame.remove());
  if (!data) return [NO_ANSWER];
  const errors = data.errors.map((error) => ({ ...error, line: toPageLine(error.line) }));
  for (const error of errors) logRuntimeError(appId, error);
  for (const violation of data.csp) {
    const { directive, blocked: blockedURL } = violation;
    const message = describeViolation(violation);
    logRuntimeError(appId, { kind: 'csp_violation', message, directive, blockedURL });
  }
  return processCollectedData({ ...data, errors }, html);
}

function assembleDocument(html: string) {
  const injection = [
    buildAppCspMeta(),
    ERROR_CAPTURE_PRELUDE,
    generateFontStyleBlock(),
    generateThemeStyleBlock(),
    generateToolkitStyleBlock(),
    generateRuntimeScriptBlock(),
    '',
  ].join('\n');
  const text = placeInHead(stripReservedIdentifiers(html), injection);
  const firstLine = text.slice(0, text.indexOf(injection)).split('\n').length;
  const addedLines = injection.split('\n').length - 1;
  /** 0 for a line of the injected blocks. */
  const toPageLine = (line: number) => {
    if (line < firstLine) return line;
    return line < firstLine + addedLines ? 0 : line - addedLines;
  };
  return { text, toPageLine };
}

function renderHiddenIframe(text: string): HTMLIFrameElement {
  const frame = document.createElement('iframe');
  // Never add `allow-same-origin`: an inline document would then share the shell's origin.
  frame.sandbox.add('allow-scripts');
  frame.inert = true;
  frame.style.cssText =
    'position:fixed;left:-9999px;top:-9999px;width:1280px;height:800px;opacity:0;pointer-events:none';
  frame.srcdoc = text;
  return document.body.appendChild(frame);
}

/** Undefined when the page never loads or never answers. */
function waitAndCollect(frame: HTMLIFrameElement): Promise<RvResultData | undefined> {
  const requestId = `rv_${Date.now()}_${Math.random().toString(36).slice(2, 8)}`;
  const { promise, resolve } = Promise.withResolvers<RvResultData | undefined>();
  const onMessage = ({ source, data }: MessageEvent) => {
    if (source !== frame.contentWindow || data?.type !== 'rv:result') return;
    if (data.requestId === requestId) resolve(resultSchema.safeParse(data).data);
  };
  const collect = () => frame.contentWindow?.postMessage({ type: 'rv:collect', requestId }, '*');
  addEventListener('message', onMessage);
  frame.addEventListener('load', () => setTimeout(collect, ERROR_COLLECT_DELAY_MS), { once: true });
  // Silence is a finding, so a page on a busy machine gets the whole limit to answer.
  const limitMs = INIT_TIMEOUT_MS + ERROR_COLLECT_DELAY_MS + SAFETY_MARGIN_MS;
  const limit = setTimeout(() => resolve(undefined), limitMs);
  return promise.finally(() => {
    clearTimeout(limit);
    removeEventListener('message', onMessage);
  });
}
