// Prepares and delivers a run's workspace by running `kivoapp`.
import {
  deliverArguments,
  prepareArguments,
  type WorkflowIds,
} from '../../contracts/authoring/commands.ts';
import { parseEventJsonl, type WorkflowEvent } from '../../contracts/authoring/workflow-events.ts';
import {
  type CliHost,
  type LockRetryOptions,
  type LockRetryResult,
  runCliWithLockRetry,
} from '../children/run-cli.ts';

export interface WorkflowStep
  extends WorkflowIds,
    Pick<LockRetryOptions, 'signal' | 'shouldAbort' | 'onLockWait' | 'onOutput'> {
  /** "update" and "edit" both mean an edit; anything else is a create. */
  op?: string;
  /** For the prepare of a create. */
  sourceRefs?: readonly string[];
  dryRun?: boolean;
}

/**
 * Steps have no time limit, and wait while another run holds the app's director lock. They work on the
 * branch copy: the main copy changes only by a promotion or the user's merge.
 */
export class KivoappAuthoringWorkflow {
  readonly #host: CliHost;

  constructor(host: CliHost) {
    this.#host = host;
  }

  prepare(step: WorkflowStep): Promise<LockRetryResult> {
    return this.#runKivoapp(prepareArguments(opOf(step), step, step.sourceRefs), step);
  }

  deliver(step: WorkflowStep): Promise<LockRetryResult> {
    return this.#runKivoapp(deliverArguments(opOf(step), step, step.dryRun), step);
  }

  dryRun(step: WorkflowStep): Promise<LockRetryResult> {
    return this.deliver({ ...step, dryRun: true });
  }

  /** The events of a step count whatever its exit code. */
  replayEvents({ stdout }: { stdout?: string }): WorkflowEvent[] {
    return parseEventJsonl(stdout);
  }

  #runKivoapp(args: string[], step: WorkflowStep) {
    const env = { KIVOSTRELL_SDK_CREATE_BRANCH_FIRST: '1' };
    const { dir, signal, shouldAbort, onLockWait, onOutput } = step;
    const options = { cwd: dir, env, signal, shouldAbort, onLockWait, onOutput };
    return runCliWithLockRetry(this.#host, args, options);
  }
}

const opOf = ({ op }: WorkflowStep) => (op === 'update' || op === 'edit' ? 'update' : 'create');
