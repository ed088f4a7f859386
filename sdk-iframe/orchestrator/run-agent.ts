// One run of `kivoapp authoring run`: the agent writes the workspace, and the page watches.
import type { Writable } from 'node:stream';
import {
  type AuthoringRunRequest,
  type AuthoringRunResult,
  authoringRunArguments,
  type CliEnvelope,
} from '../../contracts/authoring/commands.ts';
import {
  ORCHESTRATOR_MARKER,
  parseOrchestratorLine,
} from '../../contracts/authoring/orchestrator-events.ts';
import { explainModelFailure, findModelFailure } from '../../contracts/engine/model-failure.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { buildAgentEnv } from '../children/agent-env.ts';
import { runCliJsonCommand } from '../children/run-cli.ts';
import { withTempFile } from '../children/temp-file.ts';
import { register } from '../runs/run-registry.ts';
import { recordSdkUsage } from '../sessions/recording.ts';
import type { OrchestratorRun } from './run-state.ts';

interface AgentJob extends Pick<AuthoringRunRequest, 'mode' | 'kind'> {
  goal: string;
  /** The folder of another version of the app, which the agent may read. */
  otherVersion?: string | undefined;
}

type AgentOutcome =
  /** `missedInputs` were acknowledged to the user, but came too late for the agent. */
  | { ok: true; result: AuthoringRunResult; missedInputs: string[] }
  /** `cause` says in the user's words what was wrong with the model. */
  | { ok: false; error: string; cause?: string | undefined };

const maxTailLength = 4000;

/** Rejects only when the run is aborted; the agent's processes are gone by then. */
export async function runAgent(
  run: OrchestratorRun,
  { otherVersion, ...job }: AgentJob,
): Promise<AgentOutcome> {
  const { server, runId, appId, cwd, signal, timeline } = run;
  const inputs: string[] = [];
  let stopTakingInput = () => {};
  let reportedError = '';
  let cause: string | undefined;
  let diagnosticTail = '';

  const onInput = (input: Writable) => {
    stopTakingInput = register(server.registry.activeOrchestratorInputs, runId, (text, kind) => {
      if (!input.writable || signal.aborted) return false;
      input.write(`${JSON.stringify({ text, kind })}\n`);
      inputs.push(text);
      run.remarks.push(text);
      return true;
    });
  };
  const onErrorLine = (line: string) => {
    const event = parseOrchestratorLine(line);
    if (!event && line.trim() && !line.includes(ORCHESTRATOR_MARKER)) {
      diagnosticTail = `${diagnosticTail}${line}\n`.slice(-maxTailLength);
    }
    if (event?.kind === 'usage') recordSdkUsage(event.result, run);
    if (!event || signal.aborted) return;
    if (event.kind === 'error') {
      reportedError = event.message ?? '';
      cause = explainModelFailure(reportedError, event.code, run.locale);
      run.isContentRefused = findModelFailure(reportedError, event.code) === 'refusedContent';
    }
    try {
      if (cause) timeline.showWithDetails(cause, reportedError, true);
      else timeline.show(event);
    } catch (error) {
      console.warn(`[orchestrator-create] skipped a malformed event: ${messageOf(error)}`);
    }
  };

  const sourceRefs = run.references.map(({ path }) => path).concat(otherVersion ?? []);
  const { ok, code, json, stderr } = await withTempFile(server.config, job.goal, (goalFile) =>
    runCliJsonCommand(
      server.config,
      authoringRunArguments({ ...job, appId, dir: cwd, runId, goalFile, sourceRefs }),
      {
        cwd,
        signal,
        // The run's own time limit applies.
        timeoutMs: undefined,
        env: {
          ...buildAgentEnv(server, run.route, { runId, appId }),
          KIVOSTRELL_LOCALE: run.locale,
        },
        onInput: job.kind === 'fix' ? undefined : onInput,
        onErrorLine,
      },
    ),
  );
  stopTakingInput();
  timeline.flush();
  signal.throwIfAborted();

  const envelope = json as CliEnvelope<AuthoringRunResult> | null;
  if (ok && envelope?.ok) {
    const result = envelope.data;
    return { ok: true, result, missedInputs: inputs.slice(result.interjections) };
  }
  const error = reportedError || `${diagnosticTail}${stderr}`.trim() || `exit code ${code}`;
  if (!reportedError) run.say(`⚠️ ${error}`);
  return { ok: false, error, cause };
}
