// Colours code beside the page: the first line of a language alone can take longer than ten frames.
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
const longestLine = 5_000;
const states = new Map<number, GrammarState | undefined>();
let highlighter: Promise<HighlighterCore> | undefined;
// One request after the other: each needs the state in which the last one ended.
let work = Promise.resolve();

page.onmessage = ({ data }: MessageEvent<HighlightRequest>) => {
  work = work.then(() => answer(data)).catch((error) => console.warn('[highlight]', error));
};

async function answer(request: HighlightRequest): Promise<void> {
  const { id } = request;
  if ('isOver' in request) {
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
    // A line that is given up leaves the rest of the code in its colour, and the first one is slow.
    tokenizeTimeLimit: lineLimitMs,
    tokenizeMaxLineLength: longestLine,
    ...(grammarState && { grammarState }),
  });
  states.set(id, end);
  const lines = tokens.map((line) =>
    line.map(({ content, color }): [string, string | undefined] => [content, color]),
  );
  page.postMessage({ id, lines } satisfies HighlightReply);
}
