// The page's one dispatcher, and the actions that screens call on it.
import type { KivoAgentOp } from '../../contracts/engine/vocabulary.ts';
import { RunDispatcher } from './run-dispatcher.ts';
import type { RunRequest } from './run-types.ts';

export let runs = new RunDispatcher();

/** Sends this window's runs to the chat frame's dispatcher. Returns a function that undoes it. */
export function delegateRuns(dispatcher: RunDispatcher): () => void {
  const own = runs;
  runs = dispatcher;
  return () => {
    runs = own;
  };
}

export const dispatchRun = (request: RunRequest) => runs.dispatch(request);
export const sendAbort = () => runs.abort();
export const stopRun = () => runs.stop();
export const resetConversationState = () => runs.resetConversation();

/** Queues an app's problem for the agent to repair unprompted. */
export const sendKivoAgentFeedback = (text: string, appId: string, op?: KivoAgentOp) =>
  runs.feedback.add(text, appId, op);
