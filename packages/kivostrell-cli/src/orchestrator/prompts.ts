import type { InputTextBlock } from '@kivostrell/coding-agent/messages';
import { describeFiles } from '../../../../contracts/package/describe-files.ts';
import type { Locale } from '../../../../contracts/texts/translator.ts';
import { renderRunGuides } from '../guides.ts';
import type { SourceReference } from '../workflow/context-files.ts';
import { listEarlierVersions } from '../workflow/prepare.ts';
import type { WorkflowRun } from '../workflow/run.ts';

export interface Task {
  kind: 'create' | 'edit' | 'fix';
  goal: string;
  sources: SourceReference[];
}

const workingRules = `# How this run works

You write a KivoStrell app in the current folder. The app's files are at its root; do not create a nested app folder. When you stop, the desktop checks, installs and tests the app: never run \`kivoapp deliver\`, \`install\` or \`update\`, write no markers, and leave \`id\` in manifest.json as it is. Leave \`entries\` out; packing adds it.

- The files quoted below are current. Do not read them again.
- Your text is shown to the user, who may not be a programmer. Write in their language and briefly: one sentence before you start, and a short summary at the end. Begin that sentence with what they get, as in “The list gets a search field.”: the chat hides one that begins with “I’ll” or “Let me”. Use plain sentences: the chat shows Markdown such as ** and # as it stands. Write the app's own texts in their language too.
- Decide small things yourself. Only if the user asks to choose first, the request cannot be understood without an answer, or no app can do what it is for, change no file and end with a card of at most three options. In the last case its title says so, and the options are apps that come close:

\`\`\`card:ask
{"title": "The question", "rationale": "Why it matters", "options": [{"id": "a", "label": "Short label", "prompt": "The full request if this is chosen", "recommended": true}]}
\`\`\``;

const instructions: Record<Task['kind'], string> = {
  create:
    'Build this app, complete and working. Write journeys.json first. Replace the placeholder index.html and icons/icon.svg, and give manifest.json the real name, description and capabilities. Styles and code that need a file of their own go into code/app.css and code/app.js; leave the other placeholders alone. Write all files in one answer if they fit.',
  edit: 'Change the existing app as asked. Replace exact pieces with Edit or MultiEdit, and keep everything else as it is, the format of stored data included. Add the journey of what is new, or write journeys.json if it is missing. If the message is only a question, or wants the app left as it is for now, answer it and change nothing. What the user has saved in the app is out of your reach: if they only want entries added, corrected or deleted, write no code for that, and send them to the main chat, which can do it.',
  fix: 'Do the following with the smallest change that works. Do not ask questions or remove features.',
};

const closedInstruction =
  'The files are closed until you call BeginChanges. If the user wants a change, call it first, in the same answer as your first changes. Without it nothing is installed, not even changes that an earlier run has left here.';

const languageNames: Record<Locale, string> = { en: 'English', zh: 'Simplified Chinese' };

/** A request of the desktop quotes the user's. */
const requestLanguage = (locale: Locale) =>
  `The user's own words in this request show their language; if in doubt, it is ${languageNames[locale]}.`;

const specInstruction =
  'In this turn write only spec/requirements.md, spec/design.md and spec/tasks.md, and sum them up. The build follows in the next turn.';

export const buildFromSpecInstruction =
  'Now carry out spec/tasks.md. Where the user has amended the plan, update the three documents first.';

interface FirstMessageOptions {
  writesSpec: boolean;
  beginsClosed: boolean;
  locale: Locale;
}

/** The guides come first and never vary, so that providers can cache them. */
export function buildFirstMessage(
  run: WorkflowRun,
  task: Task,
  { writesSpec, beginsClosed, locale }: FirstMessageOptions,
): InputTextBlock[] {
  const references = task.sources.map(
    (source) => `- ${'path' in source ? source.path : source.ref}`,
  );
  const earlier = task.kind === 'edit' ? listEarlierVersions(run.dir) : [];
  const request = [
    `# Task\n\nThe app id is ${run.installId}. ${instructions[task.kind]}`,
    beginsClosed && closedInstruction,
    requestLanguage(locale),
    writesSpec && specInstruction,
    `<request>\n${task.goal}\n</request>`,
    references.length > 0 &&
      `Look at these first if the request is about them, and never change them:\n${references.join('\n')}`,
    earlier.length > 0 &&
      `These folders hold the app as it was earlier, the newest first. If the user wants something back, read there how it was instead of guessing:\n${earlier.map((folder) => `- ${folder}`).join('\n')}`,
    `# Files\n\n${describeFiles(run.dir)}`,
  ];
  return [
    { type: 'text', text: `${renderRunGuides()}\n\n${workingRules}\n\n`, isShared: true },
    { type: 'text', text: request.filter(Boolean).join('\n\n') },
  ];
}

export const buildProblemsMessage = (problems: string[]) =>
  `The app cannot be installed like this. Fix these problems, then sum up the whole result for the user:\n${problems.map((problem) => `- ${problem}`).join('\n')}`;
