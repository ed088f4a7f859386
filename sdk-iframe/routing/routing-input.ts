import type { TranscriptTurn } from '../../contracts/authoring/run-request.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import type { RequestRoute } from '../model-proxy/request-route.ts';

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
export function formatConversation(transcript: readonly TranscriptTurn[]): string {
  const lines = transcript.map(({ role, text }) => `${role === 'user' ? '用户' : '助手'}：${text}`);
  return lines.length > 0 ? ['', '最近对话：', ...lines].join('\n') : '';
}

export const formatFlags = ({ existingApp, hasSelectedElements }: RoutingInput): string =>
  `上下文：existingApp=${existingApp}, hasSelectedElements=${hasSelectedElements}`;

/** Returns a function that gives the time since now as a log field. */
export function startClock(): () => string {
  const startedAt = Date.now();
  return () => `durationMs=${Date.now() - startedAt}`;
}
