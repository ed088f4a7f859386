// One run on one app: its ids, its workspace, and the log that it reports to.
import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import type { CliVariables } from '../../../../contracts/authoring/commands.ts';
import { isSafeId } from '../../../../contracts/authoring/ids.ts';
import { appendWorkflowEvent, writeRunState } from '../../../../contracts/authoring/run-log.ts';
import type { RunState, WorkflowEvent } from '../../../../contracts/authoring/workflow-events.ts';
import { getRunPaths, readWorkspaceLock } from '../../../../contracts/authoring/workspace.ts';
import { toReverseDnsAppId } from '../../../../contracts/package/app-id.ts';
import type { Arguments } from '../arguments.ts';
import { CliError, usageError } from '../cli-error.ts';
import { callDesktop } from '../desktop.ts';
import { printLine } from '../terminal.ts';
import { chooseInstallMode } from './package-file.ts';

export class WorkflowRun {
  readonly dir: string;
  /** As the caller gave it, which may be a draft id. */
  readonly appId: string;
  /** The id under which a new app is installed. */
  readonly installId: string;
  readonly runId: string;
  readonly paths: ReturnType<typeof getRunPaths>;
  readonly #printsEvents: boolean;
  #state: RunState | undefined;

  constructor(args: Arguments, env: CliVariables = process.env) {
    this.dir = resolve(args.text('--dir') ?? env.KIVOSTRELL_AUTHORING_CWD ?? '.');
    const lock = this.readLock();
    const appId = args.text('--app-id') || env.KIVOSTRELL_TARGET_APP_ID || lock?.appId;
    if (!appId)
      throw usageError(`--app-id is missing, and ${this.dir} is not a prepared workspace`);
    const runId = args.text('--run-id') || env.KIVOSTRELL_AUTHORING_RUN_ID || lock?.runId;
    this.appId = checkId('--app-id', appId);
    this.runId = checkId('--run-id', runId || `cli-${randomUUID().slice(0, 13)}`);
    this.installId = toReverseDnsAppId(this.appId) ?? this.appId;
    this.paths = getRunPaths(this.installId, this.runId);
    this.#printsEvents = args.has('--events');
    if (lock && toReverseDnsAppId(String(lock.appId)) !== this.installId) {
      const message = `${this.dir} belongs to ${lock.appId}. Use another folder for ${appId}.`;
      throw new CliError('E_WORKSPACE', message);
    }
  }

  readLock() {
    return readWorkspaceLock(this.dir);
  }

  requireLock() {
    const lock = this.readLock();
    if (lock) return lock;
    throw new CliError(
      'E_WORKSPACE',
      `${this.dir} is not a prepared workspace. Run \`kivoapp create prepare\` or \`kivoapp edit prepare\` first; \`kivoapp install\` takes any app folder.`,
    );
  }

  /** An older app may be installed under the id as it was given. */
  async findApp() {
    const input = { installMode: chooseInstallMode() };
    const app = await callDesktop('appInfo', { appId: this.appId, input });
    if (app.installed || this.appId === this.installId) return app;
    return callDesktop('appInfo', { appId: this.installId, input });
  }

  enter(state: RunState): Promise<void> {
    const { installId: appId, runId } = this;
    this.#state = state;
    return writeRunState(this.paths.runStatePath, { appId, runId, sessionId: runId, state });
  }

  emit(fields: Omit<WorkflowEvent, 'schema' | 'seq'>): void {
    const { appId, runId } = this;
    const common = { runId, appId, sessionId: runId, source: 'kivoapp', runState: this.#state };
    const event = appendWorkflowEvent(this.paths.eventsPath, { ...common, ...fields });
    if (this.#printsEvents) printLine(JSON.stringify(event));
  }

  emitStage(stage: WorkflowEvent['stage'], status: WorkflowEvent['status'], error?: string): void {
    this.emit({ type: 'audit', kind: 'stage', stage, status, error });
  }
}

function checkId(option: string, id: unknown): string {
  if (isSafeId(id)) return id;
  throw usageError(`${option} may hold only letters, digits, ".", "_" and "-"`);
}
