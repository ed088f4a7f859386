// The agent's part of a run: the user's goal, and one more turn for whatever that left open.
import type { AuthoringRunResult } from '../../contracts/authoring/commands.ts';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { buildAttachmentNote } from '../prompts/local-references.ts';
import { formatTranscriptContext } from '../prompts/prompt-sections.ts';
import { describeUnfinishedWork } from '../prompts/unfinished-work.ts';
import { hasPlaceholderPage } from '../workspace/entry-page.ts';
import { runAgent } from './run-agent.ts';
import type { OrchestratorRun } from './run-state.ts';

type WriteOutcome =
  | Pick<AuthoringRunResult, 'outcome' | 'report'>
  | { outcome: 'failed'; error: string; cause?: string | undefined };

const goalTexts = defineTexts({
  nothingWritten: {
    en: 'The last turn has not written the app’s page. Write the app with the writing tools now (index.html, manifest.json), and do not only describe it. Only if no app can do what it is for, end with the card that says so.',
    zh: '上一轮没有写出应用的页面。现在必须用写入工具把应用写出来（index.html、manifest.json），不要只描述。只有在任何应用都做不到用户要的事时，才用卡片说明并结束。',
  },
  missedInput: {
    en: 'The user has since added a request that is still open: {text}',
    zh: '用户随后补充了一条还没处理的要求：{text}',
  },
  firstRequest: { en: 'The user’s first request: {goal}', zh: '用户最初的请求：{goal}' },
});

export async function writeApp(run: OrchestratorRun, isEdit: boolean): Promise<WriteOutcome> {
  const goal = buildGoal(run);
  const mode = isEdit ? 'edit' : 'create';
  const first = await runAgent(run, {
    mode,
    goal,
    kind: run.wantsSpec ? 'spec' : 'goal',
    // The agent may read the version that its unfinished changes are based on.
    otherVersion: run.unfinishedWork?.action === 'kept' ? run.unfinishedWork.dir : undefined,
  });
  if (!first.ok) return { ...first, outcome: 'failed' };

  const judge = (result: AuthoringRunResult) =>
    isEdit ? judgeEdit(result, run) : judgeCreation(result, run.cwd);
  const { missedInputs } = first;
  const result = judge(first.result);
  const isEmptyCreation = !isEdit && result.outcome === 'unchanged';
  if (!isEmptyCreation && missedInputs.length === 0) return result;

  const t = createTranslator({ goal: goalTexts }, () => run.locale);
  const remarks = missedInputs.map((text) => t('goal.missedInput', { text }));
  if (isEmptyCreation) remarks.push(t('goal.nothingWritten'));
  const fixGoal = [...remarks, t('goal.firstRequest', { goal })].join('\n\n');
  const second = await runAgent(run, { mode: 'edit', kind: 'fix', goal: fixGoal });
  if (missedInputs.length > 0 && !(second.ok && second.result.outcome === 'changed')) {
    run.say(run.t('run.inputWithoutEffect', { text: missedInputs.join(' / ') }));
  }
  // The work of the first turn is installed in any case.
  if (result.outcome === 'changed') return result;
  return second.ok ? judge(second.result) : { ...second, outcome: 'failed' };
}

/** The last run's changes may be complete already. */
function judgeEdit(result: AuthoringRunResult, { unfinishedWork }: OrchestratorRun): WriteOutcome {
  const hasWork = result.outcome === 'unchanged' && unfinishedWork?.action === 'kept';
  return hasWork ? { ...result, outcome: 'changed' } : result;
}

/** A creation has something to install once its page is written, even if an earlier run wrote it. */
function judgeCreation({ outcome, report }: AuthoringRunResult, cwd: string): WriteOutcome {
  if (outcome === 'asked') return { outcome, report };
  return { outcome: hasPlaceholderPage(cwd) ? 'unchanged' : 'changed', report };
}

function buildGoal(run: OrchestratorRun): string {
  const { references, cwd, unfinishedWork, locale } = run;
  const notes =
    buildAttachmentNote(references, cwd, locale) + describeUnfinishedWork(unfinishedWork, locale);
  return describeRequest(run, notes);
}

/** In the user's words, with the conversation that led to it. */
export function describeRequest(run: OrchestratorRun, notes = ''): string {
  const { prompt, remarks, transcript } = run;
  // The page's transcript may already end with the request itself.
  const earlier = transcript.at(-1)?.text === prompt.trim() ? transcript.slice(0, -1) : transcript;
  return [prompt + notes, ...remarks, ...formatTranscriptContext(earlier)].join('\n');
}
