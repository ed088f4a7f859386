// Highlights code in a worker: the first line in a new language can take more than ten frames.
import {
  createCssVariablesTheme,
  createHighlighterCore,
  type GrammarState,
  type HighlighterCore,
} from 'shiki/core';
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript';
import { type BundledLanguage, bundledLanguages } from 'shiki/langs';
import type { HighlightReply, HighlightRequest } from './messages.ts';

const page = globalThis as unknown as Worker;
const theme = createCssVariablesTheme({ name: 'chat', variablePrefix: '--code-' });
const lineLimitMs = 10_000;
const maxLineLength = 5_000;
const states = new Map<number, GrammarState | undefined>();
let highlighter: Promise<HighlighterCore> | undefined;
// Requests run in sequence, since each needs the grammar state that the previous one ended in.
let queue = Promise.resolve();

page.onmessage = ({ data }: MessageEvent<HighlightRequest>) => {
  queue = queue.then(() => highlight(data)).catch((error) => console.warn('[highlight]', error));
};

async function highlight(request: HighlightRequest): Promise<void> {
  const { id } = request;
  if ('isDisposed' in request) {
    states.delete(id);
    return;
  }
  const { language, code } = request;
  if (!Object.hasOwn(bundledLanguages, language)) return;
  highlighter ??= createHighlighterCore({
    themes: [theme],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  });
  const shiki = await highlighter;
  await shiki.loadLanguage(bundledLanguages[language as BundledLanguage]);
  const grammarState = states.get(id);
  const { tokens, grammarState: end } = shiki.codeToTokens(code, {
    lang: language,
    theme: theme.name ?? '',
    // A generous limit: the first line is slow, and a timed-out line miscolours the rest of the
    // block.
    tokenizeTimeLimit: lineLimitMs,
    tokenizeMaxLineLength: maxLineLength,
    ...(grammarState && { grammarState }),
  });
  states.set(id, end);
  const lines = tokens.map((line) =>
    line.map(({ content, color }): [string, string | undefined] => [content, color]),
  );
  page.postMessage({ id, lines } satisfies HighlightReply);
}
