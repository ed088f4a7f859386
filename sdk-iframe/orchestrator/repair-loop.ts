// Installs the workspace, tests it in a real view, and has the agent repair what fails.
import { listQuestions } from '../../contracts/self-test/verdict.ts';
import { installWorkspace } from '../delivery/install.ts';
import { selfTestInstalledApp } from '../delivery/self-test.ts';
import { funcGateScore, type Verdict } from '../delivery/verdict.ts';
import { ensureWorkspaceGit, gitCheckpoint, gitRevertHard } from '../workspace/checkpoints.ts';
import { buildRepairGoal } from './repair-goal.ts';
import { runAgent } from './run-agent.ts';
import type { OrchestratorRun } from './run-state.ts';
import { describeRequest } from './write-app.ts';

interface Attempt extends Verdict {
  isInstalled: boolean;
}

const maxRepairRounds = 2;

/** Returns the attempt that the workspace ends with: the best one, if Git is there. */
export async function deliverAndRepair(run: OrchestratorRun): Promise<Attempt> {
  let current = await installAndTest(run);
  for (let round = 1; round <= maxRepairRounds && !current.isFinal; round++) {
    const { failure, open = [] } = current;
    const points = listQuestions(current, run.asked);
    if (!failure && points.length === 0) break;
    const finding = run.t(failure ? 'run.repairing' : 'run.asking');
    run.timeline.showWithDetails(finding, [failure, ...points].filter(Boolean).join('\n'));
    const checkpoint = await (round === 1
      ? ensureWorkspaceGit(run.cwd)
      : gitCheckpoint(run.cwd, `before repair ${round}`));

    const goal = buildRepairGoal({ failure, points, request: describeRequest(run) }, run.locale);
    const repair = await runAgent(run, { mode: 'edit', kind: 'fix', goal });
    if (!repair.ok) {
      await revertRepair(run, checkpoint);
      break;
    }
    run.asked.push(...open);
    if (repair.result.outcome !== 'changed') {
      if (!failure) return { ...current, misses: [] };
      // With nothing to repair, a busy computer may have failed the test.
      current = await installAndTest(run);
      continue;
    }

    const { score } = current;
    const isWorse = (attempt: Attempt) => attempt.score < score && !attempt.isFinal;
    let next = await installAndTest(run);
    // Here too, it may have been the computer.
    if (isWorse(next)) next = await installAndTest(run);
    const isReverted = isWorse(next) && (await revertRepair(run, checkpoint));
    current = isReverted ? await restore(run, current) : next;
  }
  return current;
}

/** Commits the repair first: a reset would keep the files that it has added. */
async function revertRepair(run: OrchestratorRun, checkpoint: string | null): Promise<boolean> {
  if (!checkpoint) return false;
  await gitCheckpoint(run.cwd, 'reverted repair');
  return gitRevertHard(run.cwd, checkpoint);
}

async function installAndTest(run: OrchestratorRun): Promise<Attempt> {
  run.say(run.t('run.installing'));
  const failedInstall = await install(run);
  if (failedInstall) return failedInstall;
  // Until now, the replaced version may have been on screen.
  const since = new Date().toISOString();
  run.say(run.t('run.testing'));
  const verdict = await selfTestInstalledApp(run, { functionalInput: run.prompt, since });
  return { ...verdict, isInstalled: true };
}

/** The worse state may be on the branch copy already, so the reverted one is installed again. */
async function restore(run: OrchestratorRun, earlier: Attempt): Promise<Attempt> {
  run.say(run.t('run.reverted'));
  return (await install(run)) ?? earlier;
}

/** Returns an attempt only if the install failed. */
async function install(run: OrchestratorRun): Promise<Attempt | undefined> {
  run.signal.throwIfAborted();
  run.hasBegunInstall = true;
  const result = await installWorkspace(run);
  if (result.ok) {
    run.hasInstalled = true;
    return undefined;
  }
  const { error: failure, isAppFault, isInstalled = false } = result;
  const verdict = { score: funcGateScore(), misses: [], doubts: [], hasPassedAll: false };
  return { ...verdict, failure, isInstalled, isFinal: !isAppFault };
}
