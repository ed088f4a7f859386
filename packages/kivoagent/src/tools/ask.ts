// Tools that ask a question or propose a plan. They end the run; the user's next message resumes
// it.
import { z } from 'zod';
import { defineTool } from './tool.ts';

const question = z.object({
  question: z.string().min(1),
  details: z.string().optional(),
  choices: z.array(z.string().min(1)).optional().describe('Offered answers, if there are any.'),
});

const plan = z.object({
  title: z.string().min(1),
  summary: z.string().optional(),
  steps: z
    .array(
      z.object({
        title: z.string().min(1),
        detail: z.string().optional(),
        risk: z.enum(['low', 'medium', 'high']).optional(),
      }),
    )
    .min(1),
});

export const askTools = [
  defineTool({
    name: 'ask_user',
    description:
      'Asks the user one question and waits for the answer. Only for what you cannot find out or decide yourself.',
    phase: 'waiting-user',
    input: question,
    run: ({ question, details, choices }, { toolCallId, request }) => ({
      gate: {
        type: 'input_request',
        inputId: toolCallId,
        appId: request.appId,
        kind: choices?.length ? 'single_choice' : 'text',
        title: question,
        ...(details && { description: details }),
        ...(choices?.length && { choices: choices.map((label) => ({ id: label, label })) }),
      },
    }),
  }),

  defineTool({
    name: 'set_plan',
    description:
      'Shows the user a plan and waits until it is approved. For larger work, before anything is changed.',
    phase: 'planning',
    input: plan,
    run: ({ title, summary, steps }, { toolCallId, request }) => ({
      gate: {
        type: 'plan',
        planId: toolCallId,
        appId: request.appId,
        title,
        steps: steps.map(({ title: name, detail, risk }, at) => ({
          id: String(at + 1),
          title: name,
          status: 'pending',
          ...(detail && { detail }),
          ...(risk && { risk }),
        })),
        ...(summary && { summary }),
      },
    }),
  }),
];

/** The question or plan as Markdown for the history; undefined for any other tool. */
export function askedText(toolName: string, input: unknown): string | undefined {
  if (toolName === 'ask_user') {
    const { data } = question.safeParse(input);
    return data && [data.question, data.details].filter(Boolean).join('\n\n');
  }
  if (toolName === 'set_plan') {
    const { data } = plan.safeParse(input);
    const steps = data?.steps.map(
      ({ title, detail }) => `- ${title}${detail ? `: ${detail}` : ''}`,
    );
    const texts = [data && `**${data.title}**`, data?.summary, steps?.join('\n')];
    return data && texts.filter(Boolean).join('\n\n');
  }
  return undefined;
}
