import { isProcessAlive } from '@kivostrell/node-kit/process-tree';
import type { AuthoringRunResult } from '../../../../contracts/authoring/commands.ts';
import {
  formatOrchestratorLine,
  type OrchestratorEvent,
} from '../../../../contracts/authoring/orchestrator-events.ts';
import { messageOf } from '../../../../contracts/message-of.ts';
import { isText, recordOf } from '../../../../contracts/records.ts';
import type { Arguments } from '../arguments.ts';
import { toCliError, usageError } from '../cli-error.ts';
import type { Run } from '../command-table.ts';
import { orchestrate } from '../orchestrator/orchestrator.ts';
import { readInputFile } from '../read-input-file.ts';
import { describeSource } from '../workflow/context-files.ts';
import { withDirectorLock } from '../workflow/director-lock.ts';
import { WorkflowRun } from '../workflow/run.ts';

const goalOptions = ['--goal', '--goal-file', '--fix-goal', '--fix-goal-file'];
const PARENT_CHECK_INTERVAL_MS = 250;

const emit = (event: OrchestratorEvent) => void process.stderr.write(formatOrchestratorLine(event));

export const authoringRun: Run = async (args) => {
  args.choice('--runner', ['orchestrator']);
  const givenMode = args.choice('--mode', ['create', 'edit']);
  const { goal, isFix } = await readGoal(args);
  const run = new WorkflowRun(args);
  const mode = givenMode ?? (run.readLock()?.op === 'update' ? 'edit' : 'create');
  const sourceRefs = args.list('--source-ref');
  exitWithParent();

  async function work(): Promise<AuthoringRunResult> {
    if (!args.has('--skip-prepare')) {
      const { prepareWorkspace } = await import('../workflow/prepare.ts');
      await prepareWorkspace(run, mode === 'edit' ? 'update' : 'create', sourceRefs);
    }
    run.requireLock();
    const result = await orchestrate({
      run,
      task: { kind: isFix ? 'fix' : mode, goal, sources: sourceRefs.map(describeSource) },
      writesSpec: !isFix && args.has('--spec'),
      input: isFix ? undefined : process.stdin,
      emit,
    });
    if (result.outcome === 'changed' && !args.has('--skip-dry-run')) {
      const { deliverWorkspace } = await import('../workflow/delivery.ts');
      await deliverWorkspace(run, { isDryRun: true, focus: false });
    }
    return result;
  }

  const data = await withDirectorLock(run, () =>
    work().catch((error) => {
      const { modelError } = recordOf(toCliError(error).data);
      const code = isText(modelError) ? modelError : undefined;
      emit({ kind: 'error', message: messageOf(error), ...(code && { code }) });
      throw error;
    }),
  );
  emit({ kind: 'final', report: data.report });
  return { data, text: [data.report, ...data.problems].join('\n') };
};

async function readGoal(args: Arguments) {
  const [option, ...others] = goalOptions.filter((name) => args.has(name));
  if (!option || others.length > 0) throw usageError(`give one of ${goalOptions.join(', ')}`);
  const value = args.text(option) ?? '';
  const goal = (option.endsWith('-file') ? String(await readInputFile(value)) : value).trim();
  if (!goal) throw usageError('the goal is empty');
  return { goal, isFix: option.startsWith('--fix') };
}

/** A killed authoring server cannot stop the agent, which would go on writing and spending. */
function exitWithParent(): void {
  const parent = process.ppid;
  setInterval(() => {
    if (process.ppid !== parent || !isProcessAlive(parent)) process.exit(1);
  }, PARENT_CHECK_INTERVAL_MS).unref();
}
