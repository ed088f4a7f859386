// One factual record of the app being built: its files, its sandbox traces, and what is missing.
import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { WORKSPACE_FILES } from '../../contracts/authoring/workspace.ts';
import { appFilesPath, toReverseDnsAppId } from '../../contracts/package/app-id.ts';
import { recordOf } from '../../contracts/records.ts';
import type { SelfTestVerdict } from '../../contracts/self-test/verdict.ts';
import type { CliJsonResult } from '../children/run-cli.ts';
import {
  diffSnapshots,
  type FileDiff,
  type FileEntry,
  type FileSnapshot,
  fileSnapshot,
  listRecentFiles,
  statOrUndefined,
} from './file-snapshots.ts';
import {
  collectBlockersFromTraces,
  type SandboxTrace,
  sandboxTraceEntries,
  type TraceGroup,
  tracesOf,
} from './sandbox-traces.ts';
import { type Fields, listOf, readJsonOrNull, textOf } from './values.ts';

const MAX_RECENT_FILES = 24;

interface ObserverServices {
  runCliJsonCommand(args: string[], options: { cwd: string }): Promise<CliJsonResult>;
  getInstalledAppReference(appId: string): { appId: string } | null;
}

interface ObservedRun {
  /** May be a draft id. */
  appId: string;
  runId: string;
  /** The workspace. */
  cwd: string;
  installedAppReference?: { appId: string } | null | undefined;
  appDataRoot: string;
}

/** The members of the visual runtime evidence that the observer and the final gate read. */
export interface VisualEvidence {
  blockers: string[];
  questions?: Pick<SelfTestVerdict, 'misses' | 'doubts' | 'open'>;
  screenshot?: object;
  dom?: object;
  inspect?: object;
  logs?: object;
  /** By the copy of the app that was tested, which is gone. */
  writtenFiles?: FileEntry[];
}

export interface SandboxObservation {
  schema: 'kivostrell.authoring.sandbox-observer.v1';
  appId: string;
  runId: string;
  collectedAt: string;
  workspace: {
    cwd: string;
    lock: Fields | null;
    manifest: Fields | null;
    index: { exists: true; size: number; mtimeMs: number } | { exists: false };
    recentFiles: FileEntry[];
  };
  appFiles: { root: string | null; exists: boolean; recentFiles: FileEntry[] };
  traces: SandboxTrace[];
  runtimeErrors: Fields[];
  fileDiff: { baselineCapturedAt: string; workspace: FileDiff; appFiles: FileDiff };
  logs: { feedbackOk: boolean; allOk: boolean; allSummary: string };
  visual: ReturnType<typeof summarizeVisual> | null;
  blockers: string[];
  evidenceMissing: string[];
}

interface SandboxBaseline {
  workspace: FileSnapshot;
  appFiles: FileSnapshot;
  capturedAt: string;
}

/** Keeps its baselines for as long as it lives, so make one per run. */
export class AuthoringSandboxObserver {
  readonly #services: ObserverServices;
  readonly #baselines = new Map<string, SandboxBaseline>();

  constructor(services: ObserverServices) {
    this.#services = services;
  }

  resolveAppId(appId: string, reference?: ObservedRun['installedAppReference']): string {
    const installed = this.#services.getInstalledAppReference(appId) ?? reference;
    return installed?.appId || toReverseDnsAppId(appId) || appId;
  }

  /** Later observations report what changed since. */
  captureBaseline(run: ObservedRun): void {
    const { key, filesRoot } = this.#locate(run);
    this.#baselines.set(key, takeSnapshots(run.cwd, filesRoot));
  }

  /** Logs outlive an install: pass its start as `since`, or errors already repaired still block. */
  async collect(
    run: ObservedRun & {
      visualEvidence?: VisualEvidence | null;
      since?: string | null | undefined;
    },
  ): Promise<SandboxObservation> {
    const { runId, cwd, visualEvidence, since } = run;
    const { appId, key, filesRoot } = this.#locate(run);
    const present = takeSnapshots(cwd, filesRoot);
    const baseline = this.#baselines.get(key) ?? present;
    const written = visualEvidence?.writtenFiles ?? [];
    const appFiles = present.appFiles && new Map(present.appFiles);
    for (const file of written) appFiles?.set(file.path, file);
    const current = { ...present, appFiles };
    this.#baselines.set(key, baseline);

    const readLog = (type: string, tail: string) => {
      const bound = since ? ['--since', since] : [];
      const args = ['logs', appId, '--type', type, '--tail', tail, ...bound, '--json'];
      return this.#services.runCliJsonCommand(args, { cwd });
    };
    const [feedback, all] = await Promise.all([readLog('feedback', '80'), readLog('all', '120')]);
    const traces = sandboxTraceEntries([...entriesOf(feedback), ...entriesOf(all)]).sort(byTime);
    const blockers = [...collectBlockersFromTraces(traces), ...(visualEvidence?.blockers ?? [])];
    const visual = visualEvidence ? summarizeVisual(visualEvidence) : null;
    return {
      schema: 'kivostrell.authoring.sandbox-observer.v1',
      appId,
      runId,
      collectedAt: new Date().toISOString(),
      workspace: describeWorkspace(cwd),
      appFiles: {
        root: filesRoot,
        exists: filesRoot !== null && existsSync(filesRoot),
        recentFiles: [...written, ...listRecentFiles(filesRoot, 3)].slice(0, MAX_RECENT_FILES),
      },
      traces: traces.slice(-40),
      runtimeErrors: entriesOf(all).filter(isRuntimeError).slice(-30),
      fileDiff: {
        baselineCapturedAt: baseline.capturedAt,
        workspace: diffSnapshots(baseline.workspace, current.workspace),
        appFiles: diffSnapshots(baseline.appFiles, current.appFiles),
      },
      logs: { feedbackOk: feedback.ok, allOk: all.ok, allSummary: all.summary.slice(0, 1800) },
      visual,
      blockers: [...new Set(blockers)].slice(0, 16),
      evidenceMissing: listMissingEvidence(traces, feedback.ok, visual),
    };
  }

  #locate({ appId: requestedId, runId, cwd, installedAppReference, appDataRoot }: ObservedRun) {
    const appId = this.resolveAppId(requestedId, installedAppReference);
    const filesRoot =
      appDataRoot && appId ? join(dirname(resolve(appDataRoot)), appFilesPath(appId)) : null;
    return { appId, key: `${appId}::${runId}::${cwd}`, filesRoot };
  }
}

const takeSnapshots = (cwd: string, filesRoot: string | null): SandboxBaseline => ({
  workspace: fileSnapshot(cwd),
  appFiles: fileSnapshot(filesRoot),
  capturedAt: new Date().toISOString(),
});

function describeWorkspace(cwd: string): SandboxObservation['workspace'] {
  if (!cwd) return { cwd, lock: null, manifest: null, index: { exists: false }, recentFiles: [] };
  const index = statOrUndefined(join(cwd, 'index.html'));
  return {
    cwd,
    lock: readJsonOrNull(cwd, WORKSPACE_FILES.lock),
    manifest: readJsonOrNull(cwd, 'manifest.json') ?? readJsonOrNull(cwd, 'kivo.json'),
    index: index ? { exists: true, size: index.size, mtimeMs: index.mtimeMs } : { exists: false },
    recentFiles: listRecentFiles(cwd, 2),
  };
}

function entriesOf({ ok, json }: CliJsonResult): Fields[] {
  const data = ok && (recordOf(json).data ?? json);
  const { entries, logs, events } = recordOf(data);
  return listOf([data, entries, logs, events].find(Array.isArray)).map(recordOf);
}

const byTime = (a: SandboxTrace, b: SandboxTrace) => Number(a.ts > b.ts) - Number(a.ts < b.ts);

const isRuntimeError = ({ source, event_type }: Fields) =>
  source !== 'feedback' && /runtime|error|diagnostic/i.test(textOf(event_type || source));

function summarizeVisual(evidence: VisualEvidence) {
  const screenshot = recordOf(evidence.screenshot);
  const dom = recordOf(evidence.dom);
  const { skipped, source, captured, ok } = screenshot;
  return {
    blockerCount: evidence.blockers.length,
    screenshotCaptured: source === 'disabled' || [skipped, captured, ok].includes(true),
    screenshotOk: ok === true,
    screenshotPath: textOf(screenshot.path || screenshot.artifactPath) || null,
    visibleText: textOf(
      dom.visibleText || recordOf(evidence.inspect).visibleText || dom.text,
      1600,
    ),
    logsOk: recordOf(evidence.logs).ok === true,
    domOk: dom.ok === true,
  };
}

function listMissingEvidence(
  traces: SandboxTrace[],
  hasFeedbackLog: boolean,
  visual: SandboxObservation['visual'],
): string[] {
  const has = (group: TraceGroup) => tracesOf(traces, group).length > 0;
  const layers = {
    bridge_process_fs_trace: has('process') || has('fileSystem'),
    runtime_console_or_diagnostic_trace: has('runtime'),
    host_network_trace_if_app_uses_network: has('network'),
    feedback_logs: hasFeedbackLog,
    visual_runtime_evidence: visual !== null,
    runtime_screenshot: visual?.screenshotCaptured ?? true,
  };
  return Object.entries(layers).flatMap(([name, isPresent]) => (isPresent ? [] : name));
}
