// The sandbox observation as a short text block for repair prompts.
import type { FileDiff, FileEntry } from './file-snapshots.ts';
import type { SandboxObservation } from './sandbox-observer.ts';
import { type TraceGroup, tracesOf } from './sandbox-traces.ts';
import { type Fields, textOf } from './values.ts';

const rule =
  'Rule: do not guess about cwd, file locations, bridge permissions, or native process output. If evidence_missing names a layer, say which evidence is missing; otherwise use the facts above.';

export function formatSandboxStateCapsule(observation: SandboxObservation | null): string {
  if (!observation) return 'CurrentSandboxStateCapsule: unavailable';
  const { workspace, appFiles, fileDiff, visual } = observation;
  const traces = (group: TraceGroup, count: number, describe: (detail: Fields) => string) =>
    joined(
      tracesOf(observation.traces, group)
        .slice(-count)
        .map(({ action, status, detail }) => `${action} status=${status} ${describe(detail)}`),
      ' | ',
    );
  return [
    'CurrentSandboxStateCapsule:',
    `- appId: ${observation.appId}`,
    `- runId: ${shown(observation.runId)}`,
    `- workspace: ${shown(workspace.cwd)}; lockAppId=${shown(workspace.lock?.appId)}; op=${shown(workspace.lock?.op)}`,
    `- workspace recent files: ${describeFiles(workspace.recentFiles)}`,
    `- app files root: ${shown(appFiles.root)}; recent: ${describeFiles(appFiles.recentFiles)}`,
    `- file diff since run baseline: workspace=${describeDiff(fileDiff.workspace)}; appFiles=${describeDiff(fileDiff.appFiles)}`,
    `- host process traces: ${traces('process', 5, describeProcess)}`,
    `- fs/bridge traces: ${traces('fileSystem', 8, describeFileAccess)}`,
    `- network traces: ${traces('network', 6, describeRequest)}`,
    `- runtime traces: ${traces('runtime', 8, describeMessage)}`,
    `- visual: screenshot=${yesOrNo(visual?.screenshotCaptured)} path=${shown(visual?.screenshotPath)} domOk=${yesOrNo(visual?.domOk)} blockers=${visual?.blockerCount ?? 'unknown'} visibleText=${shown(visual?.visibleText, 400)}`,
    `- blockers: ${joined(observation.blockers, ' || ')}`,
    `- evidence_missing: ${joined(observation.evidenceMissing)}`,
    rule,
  ].join('\n');
}

const shown = (value: unknown, maxLength?: number) => textOf(value, maxLength) || '-';
const joined = (items: string[], separator = ', ') => items.join(separator) || 'none';
const yesOrNo = (value: boolean | undefined) => (value ? 'yes' : 'no');

const describeFile = ({ path, size }: FileEntry) => `${path}(${size})`;
const describeFiles = (files: FileEntry[]) => joined(files.slice(0, 8).map(describeFile));
const describeDiff = ({ added, changed, removed }: FileDiff) =>
  joined([
    ...added.slice(0, 5).map((file) => `+${describeFile(file)}`),
    ...changed.slice(0, 5).map((file) => `~${describeFile(file)}`),
    ...removed.slice(0, 3).map(({ path }) => `-${path}`),
  ]);

const describeProcess = ({ cwd, effectiveCwd, exitCode, stderrTail }: Fields) =>
  `cwd=${shown(cwd || effectiveCwd)} exit=${shown(exitCode)} stderr=${textOf(stderrTail, 260)}`;
const describeFileAccess = ({ requestedPath, errorCode }: Fields) =>
  `path=${shown(requestedPath)} code=${shown(errorCode)}`;
const describeRequest = ({ url, errorCode, status }: Fields) =>
  `url=${shown(url)} code=${shown(errorCode || status)}`;
const describeMessage = ({ level, message, visibleText }: Fields) =>
  `level=${shown(level)} message=${textOf(message || visibleText, 220)}`;
