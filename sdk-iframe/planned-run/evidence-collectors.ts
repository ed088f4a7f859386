// Collects evidence about the run's app from the running desktop.
import { messageOf } from '../../contracts/message-of.ts';
import { runCliJsonCommand } from '../children/run-cli.ts';
import { AuthoringSandboxObserver } from '../evidence/sandbox-observer.ts';
import { DebugSandboxGates, type VisualRuntimeEvidence } from '../self-test/debug-sandbox-gates.ts';
import type { HostAutoDeliverController } from '../supervision/auto-deliver.ts';
import type { Execution } from './execution.ts';

export type EvidenceCollectors = ReturnType<typeof createEvidenceCollectors>;

/** Call it once the workspace is prepared: the sandbox evidence is compared with that state. */
export function createEvidenceCollectors(
  execution: Execution,
  delivery: Pick<HostAutoDeliverController, 'getInstalledAt'>,
) {
  const { run } = execution;
  const { server, order, signal } = run;
  const { runId, cwd, locale } = order;
  const { appDataRoot } = server.config;
  const debugGates = new DebugSandboxGates({
    send: run.send,
    enableFinalActiveInteraction: true,
    locale,
  });
  const observer = new AuthoringSandboxObserver({
    runCliJsonCommand: (args, options) =>
      runCliJsonCommand(server.config, args, { ...options, signal }),
    getInstalledAppReference: (appId) => server.installedApps.getInstalledAppReference(appId),
  });
  const target = () => {
    const installedAppReference = execution.installedApp;
    const appId = installedAppReference?.appId ?? run.installedAppId;
    return { appId, runId, cwd, appDataRoot, installedAppReference, signal };
  };
  // Logs outlive an install, and an error that was repaired must not go on blocking.
  const since = () => delivery.getInstalledAt() ?? run.startedAt;
  observer.captureBaseline(target());

  return {
    /** A failed collection never keeps a prompt from running. */
    collectRuntimeDebugEvidence: (failureKind: string, attempt: number) =>
      debugGates.collectRuntimeEvidence({ ...target(), failureKind, attempt }).catch((error) => {
        const prefix = 'final runtime repair debug evidence failed';
        return { ok: false, error: `${prefix}: ${messageOf(error)}` };
      }),

    collectVisualRuntimeEvidence: () =>
      debugGates.collectVisualRuntimeEvidence({
        ...target(),
        since: since(),
        // It has its main copy by now.
        isNewApp: !execution.existingApp,
      }),

    collectSandboxEvidence: (visualEvidence: VisualRuntimeEvidence | null = null) =>
      observer.collect({ ...target(), visualEvidence, since: since() }),

    /** With the errors from before this run, which are what the user is reporting. */
    collectReportedProblem: () => observer.collect(target()),
  };
}
