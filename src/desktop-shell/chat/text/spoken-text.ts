import { readPayload } from '../cards.ts';
import { type InputData, listOf, type PlanData } from '../gates/gate-data.ts';
import { parseMarkdown } from './parse-markdown.ts';
import { plainText } from './plain-text.ts';

/** What a screen reader says of a message: its text, or the question with its choices. */
export function spokenText(content: string): string {
  const question = readPayload<InputData>('INPUT_REQUEST', content);
  const plan = readPayload<PlanData>('PLAN', content);
  const lines = question
    ? [question.title, question.description, ...listOf(question.choices).map(({ label }) => label)]
    : [plan?.title, plan?.summary, ...listOf(plan?.steps).map(({ title }) => title)];
  if (question || plan) return lines.filter(Boolean).join('. ');
  return parseMarkdown(content.replace(/<!--.*?(?:-->|$)/gs, ''), false)
    .map((block) => plainText([block]).trim())
    .filter(Boolean)
    .join('\n');
}
