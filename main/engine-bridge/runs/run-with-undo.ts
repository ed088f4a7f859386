// All runs that change apps go through here: a run's changes are kept or rolled back as a whole.
import { mkdir } from 'node:fs/promises';
import type { KivoAgentEngine, KivoAgentEvent, RunRequest } from '@kivostrell/kivoagent';
import type { ChatRunKind } from '../../../contracts/ipc/engine.ts';
import { readAppBundle } from '../agent-files.ts';
import { getKivoAgentWorkspaceDir, getRunDir } from '../engine-folders.ts';
import { instructionsFor } from '../stable-copy.ts';
import { relocateUploadedFiles } from '../uploads/relocate-uploads.ts';
import { restoreInterruptedWork } from './kept-versions.ts';
import { recordRunEndedToLedger } from './run-ledger.ts';
import { inScope } from './run-scope.ts';
import { beginWritingRun, type Settlement, type WritingRun } from './writing-run.ts';

type UndoableRequest = Omit<
  RunRequest,
  'appDir' | 'workspaceDir' | 'guideBundle' | 'appAgentInstructions' | 'signal'
> & { runId: string };

/** By conversation: the apps whose changes were set aside when its last run broke off. */
const interruptedApps = new Map<string, string[]>();

/**
 * Yields the run's events up to `run_ended`. If the consumer stops earlier, the run is rolled back.
 * A chat's run has a `chatKind`; its changes count only if it completes.
 */
export async function* runWithUndo(
  engine: KivoAgentEngine,
  request: UndoableRequest,
  stop: AbortController,
  chatKind?: ChatRunKind,
): AsyncGenerator<KivoAgentEvent, void, undefined> {
  const { appId, op, runId, runContext } = request;
  const appDir = getRunDir(appId);
  const work = await beginWritingRun(appId, runId, stop);
  let hasFailed = false;
  try {
    if (chatKind === 'resume') await resumeWork(work, interruptedApps.get(appId) ?? []);
    // Programs start in this folder.
    await mkdir(appDir, { recursive: true });
    const events = engine.run({
      ...request,
      message: await withUploadsNearby(request.message, appDir),
      appDir,
      workspaceDir: getKivoAgentWorkspaceDir(),
      guideBundle: (await readAppBundle(appId)) ?? undefined,
      appAgentInstructions: instructionsFor({ appId, op }),
      signal: stop.signal,
    });
    for await (const event of inScope(events, () => ({ op, appId, runContext, work }))) {
      if (event.type === 'error' && !event.recoverable) hasFailed = true;
      if (event.type !== 'run_ended') {
        yield event;
        continue;
      }
      recordRunEndedToLedger(event, { appId, runId });
      // Settle before yielding: the consumer may start the next run, which our rollback must not
      // undo.
      const settlement = settlementOf(event.reason, hasFailed, chatKind);
      if (chatKind) interruptedApps.set(appId, settlement === 'set-aside' ? work.appIds : []);
      await work.settle(settlement);
      yield { ...event, ...(work.endedBy && { endedBy: work.endedBy }) };
      // The engine's remaining clean-up is not part of the run.
      return;
    }
  } finally {
    await work.settle('roll-back');
  }
}

function settlementOf(
  reason: string,
  hasFailed: boolean,
  chatKind: ChatRunKind | undefined,
): Settlement {
  if (reason === 'aborted') return 'roll-back';
  if (!chatKind) return hasFailed ? 'roll-back' : 'commit';
  if (hasFailed || reason !== 'completed') return 'set-aside';
  // A rejected repair goes back to the version before the request, not to the one that it repaired.
  return chatKind === 'repair' ? 'commit' : 'commit-undoably';
}

async function resumeWork(work: WritingRun, appIds: string[]): Promise<void> {
  for (const appId of appIds) {
    if (await work.take(appId)) await restoreInterruptedWork(appId);
  }
}

async function withUploadsNearby(
  message: RunRequest['message'],
  appDir: string,
): Promise<RunRequest['message']> {
  if (typeof message === 'string') return relocateUploadedFiles(message, appDir);
  return Promise.all(
    message.map(async (block) =>
      block.type === 'text'
        ? { ...block, text: await relocateUploadedFiles(block.text, appDir) }
        : block,
    ),
  );
}
