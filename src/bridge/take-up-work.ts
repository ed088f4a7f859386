// A page that was reloaded, or opened by the next start of the program, goes on where the last stopped.
import { desktopAPI } from '../desktop-api.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { readLastAnswer } from '../store/sessions/session-store.ts';
import { drawFinalText } from './draw-event.ts';
import { startEngine } from './engine-start.ts';
import { initListener } from './event-listener.ts';
import type { KeptWork } from './kept-work.ts';
import { offerResume } from './resume-offer.ts';
import {
  type CurrentRun,
  endWithReply,
  failRun,
  finishRun,
  isAbandoned,
  startNextRun,
  takeUpWork,
} from './run-dispatch.ts';

export async function takeUpKeptWork(work: KeptWork): Promise<void> {
  const run = takeUpWork(work);
  if (!run) {
    if (work.state.resumableAppId) offerResume(work.state.resumableAppId);
    else startNextRun();
    return;
  }
  initListener();
  await rejoinRun(run);
}

/** Hears the run from its start and waits for its end. */
export async function rejoinRun(run: CurrentRun): Promise<void> {
  try {
    endWithReply(run, await desktopAPI()?.kivoagentRejoinRun?.(run.runId));
  } catch (error) {
    if (String(error).includes('RUN_GONE')) await loseRun(run);
    else failRun(run, error);
  }
}

/** The program has ended since, and the run with it. The engine has noted what it still said. */
async function loseRun({ runId, appId, agentId }: CurrentRun): Promise<void> {
  await startEngine();
  if (isAbandoned(runId)) return;
  drawFinalText(agentId, await readLastAnswer(appId, agentId).catch(() => ''));
  useChatStore.getState().finishAllRunningActivities(agentId, 'cancelled');
  if (!finishRun()) offerResume(appId, agentId);
}
