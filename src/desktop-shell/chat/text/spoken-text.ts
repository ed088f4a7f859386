import { t } from '../../../store/translate.ts';
import { readPayload } from '../cards.ts';
import { type ErrorData, explainError } from '../errors/explain-error.ts';
import { type InputData, listOf, type PlanData } from '../gates/gate-data.ts';
import { parseMarkdown } from './parse-markdown.ts';
import { plainText } from './plain-text.ts';

/** What a screen reader says of a message: its text, the question with its choices, or what went wrong. */
export function spokenText(content: string): string {
  const question = readPayload<InputData>('INPUT_REQUEST', content);
  const plan = readPayload<PlanData>('PLAN', content);
  const error = readPayload<ErrorData>('ERROR', content);
  const rejected = readPayload<{ name: string }>('APP_REJECTED', content);
  if (rejected) return t('bridge.appRejected', rejected);
  if (error) {
    const { title, hint } = explainError(error);
    return `${title}\n${hint}`;
  }
  const lines = question
    ? [question.title, question.description, ...listOf(question.choices).map(({ label }) => label)]
    : [plan?.title, plan?.summary, ...listOf(plan?.steps).map(({ title }) => title)];
  if (question || plan) return lines.filter(Boolean).join('\n');
  return parseMarkdown(content.replace(/<!--.*?(?:-->|$)/gs, ''), false)
    .map((block) => plainText([block]).trim())
    .filter(Boolean)
    .join('\n');
}
