// Has one agent, in one fresh conversation, write the app in a prepared workspace.
import type { Readable } from 'node:stream';
import { onJsonLines } from '@kivostrell/coding-agent/lines';
import type { AuthoringRunResult } from '../../../../contracts/authoring/commands.ts';
import type {
  Interjection,
  OrchestratorEvent,
} from '../../../../contracts/authoring/orchestrator-events.ts';
import { noteReads } from '../../../../contracts/authoring/read-others.ts';
import { isOneOf } from '../../../../contracts/records.ts';
import {
  createTranslator,
  defineTexts,
  LOCALES,
  type Locale,
} from '../../../../contracts/texts/translator.ts';
import { type FileHashes, hashFiles } from '../workflow/file-hashes.ts';
import type { WorkflowRun } from '../workflow/run.ts';
import { startAgent } from './agent.ts';
import { Conversation } from './conversation.ts';
import { ModelWatch } from './model-watch.ts';
import { Narrator, SUBTASK_ID } from './narrator.ts';
import {
  buildFirstMessage,
  buildFromSpecInstruction,
  buildProblemsMessage,
  type Task,
} from './prompts.ts';
import { findProblems, listChanges } from './workspace-files.ts';

interface Orchestration {
  run: WorkflowRun;
  task: Task;
  writesSpec: boolean;
  /** Interjections, one JSON object per line. */
  input: Readable | undefined;
  emit(event: OrchestratorEvent): void;
}

const MAX_FIX_ROUNDS = 2;

const texts = defineTexts({
  changed: { en: 'Changed {files}', zh: '已修改 {files}' },
  created: { en: 'Created {files}', zh: '已创建 {files}' },
  // The workspace may still hold an earlier run's changes, which are then delivered.
  unchanged: { en: 'No file was changed.', zh: '没有修改任何文件。' },
});

export async function orchestrate(orchestration: Orchestration): Promise<AuthoringRunResult> {
  const { run, task, writesSpec, input, emit } = orchestration;
  const locale = localeOf(task.goal);
  const narrator = new Narrator(emit, { locale, isNewApp: task.kind === 'create' });
  const agent = await startAgent(run, task);
  const watch = new ModelWatch(emit);
  const conversation = new Conversation(agent, (message) => {
    narrator.onMessage(message);
    watch.onMessage(message);
    noteReads(message, run.dir);
  });
  emit({ kind: 'subagent_spawned', subtaskId: SUBTASK_ID });
  try {
    let before = hashFiles(run.dir);
    conversation.say(
      buildFirstMessage(run, task, { writesSpec, locale, beginsClosed: agent.beginsClosed }),
    );
    if (input) onJsonLines(input, (line) => takeInterjection(conversation, line));
    if (writesSpec) {
      await conversation.settle();
      // The documents alone are no change to the app.
      before = new Map([...before, ...[...hashFiles(run.dir)].filter(([path]) => isSpec(path))]);
      if (!narrator.hasAsked) conversation.say(buildFromSpecInstruction);
    }
    const { lastAnswer, ...work } = await finishWork(conversation, run.dir, before);
    const hasOnlyAnswered = agent.beginsClosed && !narrator.hasBegunChanges;
    const idle = narrator.hasAsked ? 'asked' : hasOnlyAnswered ? 'answered' : 'unchanged';
    // Work that was done is delivered even if a question follows it; the next run would discard it.
    const outcome = work.filesChanged.length > 0 ? 'changed' : idle;
    return announce({ outcome, report: lastAnswer, ...work }, orchestration);
  } finally {
    watch.dispose();
    input?.destroy();
    await agent.stop();
  }
}

/** The authoring server names the user's language: a repair goal is not in their words. */
function localeOf(goal: string): Locale {
  const named = process.env.KIVOSTRELL_LOCALE;
  if (isOneOf(LOCALES, named)) return named;
  return /\p{Script=Han}/u.test(goal) ? 'zh' : 'en';
}

const isSpec = (path: string) => /^spec\/.*\.md$/.test(path);

function takeInterjection(conversation: Conversation, { text }: Partial<Interjection>): void {
  if (typeof text === 'string' && text.trim()) conversation.interject(text);
}

async function finishWork(conversation: Conversation, dir: string, before: FileHashes) {
  let fixRounds = 0;
  for (;;) {
    await conversation.settle();
    const filesChanged = listChanges(before, dir);
    const problems = filesChanged.length > 0 ? await findProblems(dir, filesChanged) : [];
    // An interjection came in during the check.
    if (!conversation.isSettled) continue;
    if (problems.length === 0 || fixRounds++ === MAX_FIX_ROUNDS) {
      const { interjections, lastAnswer } = conversation;
      return { filesChanged, interjections, problems, lastAnswer };
    }
    conversation.say(buildProblemsMessage(problems));
  }
}

/** Says what really happened to the files, whatever the model claims. */
function announce(result: AuthoringRunResult, { task, emit }: Orchestration): AuthoringRunResult {
  const t = createTranslator({ run: texts }, () => localeOf(task.goal));
  if (result.outcome === 'changed') {
    const verb = task.kind === 'create' ? 'created' : 'changed';
    const summary = t(`run.${verb}`, { files: result.filesChanged.join(', ') });
    emit({ kind: 'task_update', subtaskId: SUBTASK_ID, state: 'completed', summary });
  }
  if (result.filesChanged.length > 0 || result.outcome === 'asked' || task.kind !== 'edit')
    return result;
  return { ...result, report: `${t('run.unchanged')}\n\n${result.report}`.trim() };
}
