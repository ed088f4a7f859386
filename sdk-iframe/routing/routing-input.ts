import type { TranscriptTurn } from '../../contracts/authoring/run-request.ts';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';
import type { RequestRoute } from '../model-proxy/request-route.ts';

const texts = defineTexts({
  conversation: { en: 'The last messages:', zh: '最近对话：' },
  user: { en: 'User: {text}', zh: '用户：{text}' },
  assistant: { en: 'Assistant: {text}', zh: '助手：{text}' },
  flags: { en: 'Context: {flags}', zh: '上下文：{flags}' },
});

/** A validated routing request. */
export interface RoutingInput {
  prompt: string;
  route: RequestRoute;
  transcript: TranscriptTurn[];
  existingApp: boolean;
  hasSelectedElements: boolean;
  locale: Locale;
  /** For the fields that only one task reads. */
  body: Record<string, unknown>;
}

/** A prompt's section with the conversation; empty without one. */
export function formatConversation(transcript: readonly TranscriptTurn[], locale: Locale): string {
  if (transcript.length === 0) return '';
  const t = createTranslator({ input: texts }, () => locale);
  const lines = transcript.map(({ role, text }) =>
    t(role === 'user' ? 'input.user' : 'input.assistant', { text }),
  );
  return ['', t('input.conversation'), ...lines].join('\n');
}

export const formatFlags = ({ existingApp, hasSelectedElements, locale }: RoutingInput): string =>
  createTranslator({ input: texts }, () => locale)('input.flags', {
    flags: `existingApp=${existingApp}, hasSelectedElements=${hasSelectedElements}, now=${new Date()}`,
  });

/** Returns a function that gives the time since now as a log field. */
export function startClock(): () => string {
  const startedAt = Date.now();
  return () => `durationMs=${Date.now() - startedAt}`;
}
