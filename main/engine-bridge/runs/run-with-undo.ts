// All runs that change apps go through here: a run's changes are kept or rolled back as a whole.
import { mkdir } from 'node:fs/promises';
import type {
  KivoAgentEngine,
  KivoAgentEvent,
  RunEndedEvent,
  RunRequest,
} from '@kivostrell/kivoagent';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import type { ChatRunKind } from '../../../contracts/ipc/engine.ts';
import { readAppBundle } from '../agent-files.ts';
import { getKivoAgentWorkspaceDir, getRunDir } from '../engine-folders.ts';
import { instructionsFor } from '../stable-copy.ts';
import { relocateUploadedFiles } from '../uploads/relocate-uploads.ts';
import { dropWork, listInterruptedApps, putBackWork } from './interrupted-work.ts';
import { describeBranch } from './kept-versions.ts';
import { recordRunEndedToLedger } from './run-ledger.ts';
import { inScope } from './run-scope.ts';
import { beginWritingRun, type Settlement, type WritingRun } from './writing-run.ts';

type UndoableRequest = Omit<
  RunRequest,
  'appDir' | 'workspaceDir' | 'guideBundle' | 'appAgentInstructions' | 'signal'
> & { runId: string };

/** The apps in which an earlier run's unfinished work is back, each with its state then. */
type Resumed = ReadonlyMap<string, string>;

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
  const conversation =
    chatKind && chatKind !== 'repair' ? await findConversation(engine, request) : undefined;
  const work = await beginWritingRun(appId, runId, stop, conversation);
  let hasFailed = false;
  try {
    const resumed: Resumed = conversation ? await resumeWork(work, conversation) : new Map();
    // Programs start in this folder.
    await mkdir(appDir, { recursive: true });
    const events = engine.run({
      ...request,
      message: await withUploadsNearby(request.message, appDir),
      appDir,
      workspaceDir: getKivoAgentWorkspaceDir(),
      guideBundle: (await readAppBundle(appId)) ?? undefined,
      appAgentInstructions: instructionsFor({ appId, op }),
      resumedAppIds: [...resumed.keys()],
      isResumed: chatKind === 'resume',
      signal: stop.signal,
      onBegun: (known) => {
        work.known = known;
      },
    });
    for await (const event of inScope(events, () => ({ op, appId, runContext, work }))) {
      if (event.type === 'error' && !event.recoverable) hasFailed = true;
      if (event.type !== 'run_ended') {
        yield event;
        continue;
      }
      recordRunEndedToLedger(event, { appId, runId });
      const isStopped = stop.signal.aborted;
      // Only in the main chat does work wait that the next message is not about.
      const isUnwanted = work.endedBy || (isStopped && appId !== MAIN_CHAT_APP_ID);
      const settlement = isUnwanted
        ? 'roll-back'
        : settlementOf(event, hasFailed || isStopped, chatKind);
      const left =
        chatKind === 'resume' ? [] : await findUntouched(resumed, appId, event.finalText);
      // Settle before yielding: the consumer may start the next run, which our rollback must not
      // undo.
      const changedAppIds = await work.settle(settlement, left);
      if (conversation && settlement.startsWith('commit')) {
        for (const one of resumed.keys()) {
          if (!left.includes(one)) await dropWork(one, conversation);
        }
      }
      yield { ...event, changedAppIds, ...(work.endedBy && { endedBy: work.endedBy }) };
      // The engine's remaining clean-up is not part of the run.
      return;
    }
  } finally {
    await work.settle('roll-back');
  }
}

/** A first message opens its session here, so that a crash can leave its work there. */
const findConversation = async (engine: KivoAgentEngine, { appId, sessionId }: UndoableRequest) =>
  sessionId ?? (await engine.getActiveSessionId(appId)) ?? (await engine.createSession(appId));

function settlementOf(
  { reason }: RunEndedEvent,
  hasFailed: boolean,
  chatKind: ChatRunKind | undefined,
): Settlement {
  const isDone = reason === 'completed' && !hasFailed;
  if (!chatKind) return hasFailed || reason === 'aborted' ? 'roll-back' : 'commit';
  // A rejected repair goes back to the version before the request, not to the one that it repaired.
  if (chatKind === 'repair') return isDone ? 'commit-repair' : 'roll-back';
  return isDone ? 'commit-undoably' : 'set-aside';
}

async function resumeWork(work: WritingRun, conversation: string): Promise<Resumed> {
  const resumed = new Map<string, string>();
  for (const one of await work.takeFree(await listInterruptedApps(conversation))) {
    if (await putBackWork(one, conversation)) resumed.set(one, await describeBranch(one));
  }
  return resumed;
}

/**
 * The message may have been about something else: the agent has neither changed these apps nor said
 * that they are ready. Their work goes on waiting.
 */
async function findUntouched(resumed: Resumed, ownAppId: string, answer: string) {
  const untouched: string[] = [];
  for (const [appId, state] of resumed) {
    const isReady = new RegExp(`KIVO_APP_READY:.*"${RegExp.escape(appId)}"`).test(answer);
    if (appId !== ownAppId && !isReady && state === (await describeBranch(appId))) {
      untouched.push(appId);
    }
  }
  return untouched;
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
