// Takes a workspace through the delivery gates. The first gate that fails ends the delivery.
import { join } from 'node:path';
import type { AuthoringOp, DeliverResult } from '../../../../contracts/authoring/commands.ts';
import type { LedgerGate } from '../../../../contracts/authoring/delivery-ledger.ts';
import { hasReadOthers } from '../../../../contracts/authoring/read-others.ts';
import type {
  GateFinding,
  WorkflowEvent,
} from '../../../../contracts/authoring/workflow-events.ts';
import { WORKSPACE_FILES } from '../../../../contracts/authoring/workspace.ts';
import type { PackageFile } from '../../../../contracts/cli-bridge/messages.ts';
import type { SilentRenderResult } from '../../../../contracts/ipc/silent-render.ts';
import { packAppDir } from '../../../../contracts/package/zip/pack.ts';
import { unpackKivo } from '../../../../contracts/package/zip/unpack.ts';
import { isBlocking, validateApp } from '../../../../contracts/review/check-app.ts';
import {
  breaksLoad,
  describeLoadError,
  trueLineOf,
} from '../../../../contracts/review/trial-errors.ts';
import { CliError, toCliError } from '../cli-error.ts';
import { callDesktop, notInstalled } from '../desktop.ts';
import { hashWorkspace, readBaseline, writeBaseline } from './baseline.ts';
import { chooseInstallMode, withPackageFile, withSandbox } from './package-file.ts';
import type { WorkflowRun } from './run.ts';
import { replacePlaceholderName } from './starting-files.ts';

interface DeliveryOptions {
  op?: AuthoringOp | undefined;
  isDryRun: boolean;
  /** Brings the app to the front. */
  focus: boolean;
}

const MAX_LISTED_FINDINGS = 8;
/** Each waits for some seconds. A new app is loaded twice, which takes longer on a busy machine. */
const READY_ATTEMPTS = 4;
/** An install implies these gates; an install error of their kind fails them instead. */
const impliedGates: [LedgerGate, RegExp][] = [
  ['port_conflict_free', /EADDRINUSE/],
  ['userdata_writable', /EACCES|EPERM|EROFS|ENOSPC/],
];

/** The caller holds the director lock. */
export async function deliverWorkspace(
  run: WorkflowRun,
  options: DeliveryOptions,
): Promise<DeliverResult> {
  const lock = run.requireLock();
  const { contentHash: baseline } =
    (await readBaseline(run)) ?? (await readBaseline(run, lock.runId)) ?? {};
  const op = options.op ?? (baseline === undefined ? lock.op : 'update');
  await run.enter('Delivering');
  run.emitStage('deliver', 'started');
  try {
    const result = await new Delivery(run, op, baseline).deliver(options);
    await run.enter(options.isDryRun ? 'Checked' : 'Delivered');
    run.emitStage('deliver', 'completed');
    run.emit({
      type: 'terminate',
      op,
      ok: true,
      reason: options.isDryRun ? 'dry_run' : 'delivered',
    });
    return result;
  } catch (thrown) {
    const { code, message } = toCliError(thrown);
    await run.enter('Failed');
    run.emitStage('deliver', 'failed', message);
    run.emit({ type: 'terminate', op, ok: false, reason: code, error: message });
    throw thrown;
  }
}

class Delivery {
  readonly #run: WorkflowRun;
  readonly #op: AuthoringOp;
  readonly #baseline: string | undefined;
  readonly #warnings: string[] = [];

  constructor(run: WorkflowRun, op: AuthoringOp, baseline: string | undefined) {
    this.#run = run;
    this.#op = op;
    this.#baseline = baseline;
  }

  async deliver({ isDryRun, focus }: DeliveryOptions): Promise<DeliverResult> {
    const { dir, installId } = this.#run;
    replacePlaceholderName(dir);
    await this.#check('validate', async () => validateApp(dir), {
      code: 'E_VALIDATION',
      describe: (list) => `${list}. Fix this and deliver again.`,
    });
    // Before packing: an agent may write on meanwhile, and that work is still to be delivered.
    const filesHash = hashWorkspace(this.#run);
    const bytes = await this.#step('pack', () => packAppDir(dir));
    return withPackageFile(bytes, async (file, folder) => {
      await this.#step('manifest_hash_verified', () => unpackKivo(bytes, join(folder, 'files')));
      await this.#check('runtime_probe', () => probe(file), {
        code: 'E_RUNTIME_PROBE',
        describe: (list) => `pre-install runtime_probe failed: ${list}. Nothing was installed.`,
      });
      const result = { op: this.#op, warnings: this.#warnings };
      if (isDryRun) return { appId: installId, ...result };
      const { appId, rev, installMode } = await this.#install(file, focus, filesHash);
      await this.#step('host_ready', () => confirmHostReady(appId));
      return { appId, ...result, installed: { rev, installMode } };
    });
  }

  async #install(file: PackageFile, focus: boolean, filesHash: string) {
    const installed = await this.#sendPackage(file, focus).catch((error) => {
      const [gate = 'install'] = impliedGates.find(([, kind]) => kind.test(`${error}`)) ?? [];
      return this.#fail(gate, error);
    });
    for (const [gate] of impliedGates) this.#report(gate, { state: 'passed' });
    this.#report('install', { state: 'passed' });
    const { appId, installMode } = installed;
    const { contentHash } = await callDesktop('appInfo', { appId, input: { installMode } });
    await writeBaseline(this.#run, contentHash, filesHash);
    return installed;
  }

  async #sendPackage(file: PackageFile, focus: boolean) {
    const { runId } = this.#run;
    const { appId, ...app } = await this.#run.findApp();
    const kivoPackage = { ...file, appId, installMode: chooseInstallMode(), sessionId: runId };
    // The shell leaves an install with a run id to that run's host, and does not open the app.
    const isHosted = kivoPackage.installMode === 'branch';
    const input = {
      kivoPackage,
      focus,
      runId: isHosted ? runId : undefined,
      hasReadOthers: hasReadOthers(this.#run.dir),
    };
    if (this.#op === 'create') {
      if (!app.installed) return callDesktop('install', { input });
      const advice = 'Deliver with `--op update` to replace it, or choose another id.';
      throw new CliError('E_CONFLICT', `appId already installed: ${appId}. ${advice}`);
    }
    if (!app.installed) throw notInstalled(appId);
    if (this.#baseline && this.#baseline !== app.contentHash) {
      throw new CliError(
        'E_REV_MISMATCH',
        `${appId} was changed after this workspace was prepared. Run \`kivoapp edit prepare\` again: it brings the current files and moves yours to ${WORKSPACE_FILES.toolFolder}/replaced, from where you can apply your changes.`,
      );
    }
    return callDesktop('update', { appId, input, ifMatch: app.rev });
  }

  /** A gate that passes unless its work throws. */
  async #step<T>(gate: LedgerGate, work: () => Promise<T>): Promise<T> {
    const result = await work().catch((error) => this.#fail(gate, error));
    this.#report(gate, { state: 'passed' });
    return result;
  }

  /** A gate that passes when it finds nothing worse than warnings. */
  async #check(
    gate: LedgerGate,
    find: () => Promise<GateFinding[]>,
    failure: { code: string; describe(list: string): string },
  ): Promise<void> {
    const findings = await find().catch((error) => this.#fail(gate, error));
    const blocking = findings.filter(isBlocking);
    const warnings = findings.filter((finding) => !isBlocking(finding));
    const details = {
      errorCount: blocking.length,
      criticalCount: blocking.filter(({ severity }) => severity === 'critical').length,
      warningCount: warnings.length,
      errors: [...blocking, ...warnings].slice(0, 50),
    };
    if (blocking.length > 0) {
      const list = messagesOf(blocking).slice(0, MAX_LISTED_FINDINGS).join('; ');
      this.#fail(gate, new CliError(failure.code, failure.describe(list), { findings }), details);
    }
    this.#warnings.push(...messagesOf(warnings));
    this.#report(gate, { state: 'passed', ...details });
  }

  #fail(gate: LedgerGate, thrown: unknown, details = {}): never {
    const error = toCliError(thrown);
    this.#report(gate, { state: 'failed', reason: error.message, ...details });
    throw error;
  }

  #report(gate: LedgerGate, fields: Partial<WorkflowEvent>): void {
    const op = this.#op;
    const action = gate === 'install' ? (op === 'create' ? 'install' : 'update') : undefined;
    this.#run.emit({ type: 'gate', op, gate, action, reason: null, ...fields });
  }
}

const messagesOf = (findings: GateFinding[]) => [
  ...new Set(findings.map(({ message }) => message)),
];

function findingsOf({ errors, outcome }: SilentRenderResult): GateFinding[] {
  const findings = errors.map(
    (error): GateFinding => ({
      rule: error.kind,
      severity: breaksLoad(error) ? 'error' : 'warning',
      line: trueLineOf(error),
      message: describeLoadError(error),
    }),
  );
  if (outcome === 'ready' || findings.some(isBlocking)) return findings;
  return [...findings, { rule: outcome, severity: 'error', message: `page load: ${outcome}` }];
}

/** On a busy machine, a working page can miss the time limit. It gets a generous second one. */
async function probe(file: PackageFile) {
  const first = await withSandbox(file, (render) => render);
  return first.killed ? withSandbox(file, findingsOf, 15_000) : findingsOf(first);
}

async function confirmHostReady(appId: string): Promise<void> {
  let problem = await findPageProblem(appId);
  for (let attempt = 2; problem && attempt <= READY_ATTEMPTS; attempt++)
    problem = await findPageProblem(appId);
  if (!problem) return;
  throw new CliError(
    'E_HOST_READY',
    `host_ready failed: ${appId} is installed, but its page does not answer (${problem}). See \`kivoapp logs ${appId}\`.`,
  );
}

function findPageProblem(appId: string): Promise<string | undefined> {
  const input = { includeScreenshot: false, tail: 1 };
  return callDesktop('runtimeSnapshot', { appId, input }).then(
    ({ visual }) => (visual.ok ? undefined : visual.error),
    (error: CliError) => error.message,
  );
}
