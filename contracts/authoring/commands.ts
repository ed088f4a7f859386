// How programs call `kivoapp`: its arguments, variables, results and errors.
import type { AppMode } from '../ipc/branch.ts';

export const CLI_VERSION = '0.3.0';

export const CLI_EXIT = { done: 0, failed: 1, wrongArguments: 2 } as const;

/** The variables that the tool reads. An argument wins over its variable. */
export interface CliVariables {
  KIVOSTRELL_DISCOVERY_PATH?: string;
  /** The default of `--app-id`, and the app of `mcp`. */
  KIVOSTRELL_TARGET_APP_ID?: string;
  /** The default of `--run-id`. */
  KIVOSTRELL_AUTHORING_RUN_ID?: string;
  /** The default of `--dir`. */
  KIVOSTRELL_AUTHORING_CWD?: string;
  /** "1": installs and updates go to the branch copy. Otherwise they go to main. */
  KIVOSTRELL_SDK_CREATE_BRANCH_FIRST?: string;
  KIVOSTRELL_AUTHORING_PLAN_ID?: string;
  KIVOSTRELL_AUTHORING_PLAN_ROOT?: string;
  /** "outside" makes `authoring run` drive `KIVO_CLAUDE_CODE_EXECUTABLE`. */
  KIVO_AGENT?: string;
  KIVO_CLAUDE_CODE_EXECUTABLE?: string;
  /** The model route of the built-in agent: see `routeEnv` of the coding agent. */
  KIVO_AGENT_ROUTE?: string;
}

/** What `--json` prints, as the last line of standard output. */
export type CliEnvelope<Data> =
  | { toolId: string; ok: true; data: Data }
  | { toolId: string; ok: false; data: unknown; error: { code: string; message: string } };

export type AuthoringOp = 'create' | 'update';

export interface PrepareResult {
  appId: string;
  op: AuthoringOp;
  dir: string;
  runId: string;
}

export interface DeliverResult {
  /** The installed id: the reverse-DNS form of `--app-id`. */
  appId: string;
  op: AuthoringOp;
  warnings: string[];
  /** Absent after a dry run. */
  installed?: { rev: number; installMode: AppMode };
}

export interface AuthoringRunResult {
  /**
   * Only "changed" needs a delivery. "asked": the agent changed nothing and waits for an answer.
   * "answered": it was not even asked for a change.
   */
  outcome: 'changed' | 'asked' | 'answered' | 'unchanged';
  /** The agent's last answer. After an edit that changed nothing, it starts by saying so. */
  report: string;
  /** Written or removed files, found by comparing the workspace before and after. */
  filesChanged: string[];
  /** How many input lines the agent saw. They are always the first ones sent. */
  interjections: number;
  /** Syntax and manifest errors that are left after the agent's attempts to fix them. */
  problems: string[];
}

export interface WorkflowIds {
  appId: string;
  dir: string;
  runId: string;
}

export function prepareArguments(
  op: AuthoringOp,
  ids: WorkflowIds,
  sourceRefs: readonly string[] = [],
): string[] {
  if (op === 'update') return ['edit', 'prepare', ...idArguments(ids), '--keep-unfinished'];
  return ['create', 'prepare', ...idArguments(ids), ...sourceArguments(sourceRefs)];
}

export function deliverArguments(op: AuthoringOp, ids: WorkflowIds, isDryRun = false): string[] {
  return ['deliver', '--op', op, ...idArguments(ids), ...(isDryRun ? ['--dry-run'] : [])];
}

export interface AuthoringRunRequest extends WorkflowIds {
  mode: 'create' | 'edit';
  /** The goal travels in a file: it may exceed the limit of a command line. */
  goalFile: string;
  /** A fix run reads no input. A spec run writes requirements, design and tasks first. */
  kind?: 'goal' | 'spec' | 'fix';
  /** Local files and folders that the agent may read beside the workspace. */
  sourceRefs?: readonly string[];
}

/** For a prepared workspace. The caller delivers the result. */
export function authoringRunArguments(request: AuthoringRunRequest): string[] {
  const { mode, appId, dir, runId, goalFile, kind, sourceRefs = [] } = request;
  return [
    ...['authoring', 'run', '--mode', mode, '--runner', 'orchestrator'],
    ...['--skip-prepare', '--skip-dry-run', '--app-id', appId, '--dir', dir, '--run-id', runId],
    ...[kind === 'fix' ? '--fix-goal-file' : '--goal-file', goalFile],
    ...(kind === 'spec' ? ['--spec'] : []),
    ...sourceArguments(sourceRefs),
    '--json',
  ];
}

const idArguments = ({ appId, dir, runId }: WorkflowIds) => [
  ...['--app-id', appId, '--dir', dir],
  ...['--events', '--run-id', runId],
];

const sourceArguments = (refs: readonly string[]) => refs.flatMap((ref) => ['--source-ref', ref]);

/** Another run is working on the app; the same call may succeed later. */
export const reportsDirectorLock = (output: string) =>
  /\[E_LOCKED\]: app \S+ already has a running director session/.test(output);

/** Somebody has changed the app since the run's prepare, so its files would undo that. */
export const reportsChangedApp = (output: string) => /Error \[E_REV_MISMATCH\]/.test(output);

/** A create was refused because the app exists; it has to be an edit. */
export const reportsInstalledApp = (output: string) =>
  /E_CONFLICT\b|appId already installed/i.test(output);
