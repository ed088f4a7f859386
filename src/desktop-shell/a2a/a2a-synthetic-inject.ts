// A mention bypasses the main agent. Its session gets the exchange afterwards, as if the agent had
// delegated it, so that it can answer a follow-up question.
import type { A2ACompletion, A2AMessageEnvelope } from '../../../contracts/a2a/records.ts';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { ensureEngine } from '../../model-config/engine-start.ts';
import { useSessionStore } from '../../store/sessions/session-store.ts';

/** The engine's own delegations have no context, and forwarded answers have a parent. */
const isMention = ({ from, context, parentMessageId }: A2AMessageEnvelope) =>
  from.kind === 'main' && context !== undefined && !parentMessageId;

/** Null when the engine cannot start. */
export async function ensureMainSession(): Promise<string | null> {
  if (!(await ensureEngine())) return null;
  return useSessionStore.getState().ensureActiveSession(MAIN_CHAT_APP_ID);
}

interface Exchange {
  envelope: A2AMessageEnvelope;
  completion: A2ACompletion;
}

const maxUntold = 500;
/** The engine takes these once it runs, or once it has room for more. */
const retryableReasons = ['engine_not_ready', 'injection_queue_full'];
/** What the main agent has yet to hear of, oldest first. */
const untold: Exchange[] = [];
let lastTurn = Promise.resolve();

/** Never rejects: the user has the answer on its card either way. */
export function injectSyntheticToolTurn(
  envelope: A2AMessageEnvelope,
  completion: A2ACompletion,
): Promise<void> {
  if (isMention(envelope)) untold.push({ envelope, completion });
  if (untold.length > maxUntold) untold.shift();
  return tellUntoldExchanges();
}

/** Call it when the engine has started, or has ended a run. */
export function tellUntoldExchanges(): Promise<void> {
  lastTurn = lastTurn.then(async () => {
    for (let next = untold[0]; next; next = untold[0]) {
      if (!(await tell(next))) return;
      if (untold[0] === next) untold.shift();
    }
  });
  return lastTurn;
}

/** False if it has to be tried again later. */
async function tell({ envelope, completion }: Exchange): Promise<boolean> {
  const { correlationId, to, text, context } = envelope;
  try {
    // The user may have opened another conversation since.
    const activeSessionId = await ensureMainSession();
    const sessionId = activeSessionId && (context?.sessionId ?? activeSessionId);
    if (!sessionId) return false;
    const reply = await desktopAPI()?.kivoagentInjectSyntheticToolTurn?.(
      MAIN_CHAT_APP_ID,
      sessionId,
      {
        userMessage: `@${to.displayName} ${text}`,
        toolName: 'a2a_delegate',
        input: { app_id: to.appId, request: text },
        result: completion.text,
      },
    );
    if (reply?.status === 'rejected') {
      console.warn('[a2a-inject] rejected', correlationId, reply.reason);
      return !retryableReasons.includes(reply.reason ?? '');
    }
  } catch (error) {
    console.warn('[a2a-inject] threw', correlationId, messageOf(error));
    return false;
  }
  // The exchange may have given the conversation its title.
  await useSessionStore
    .getState()
    .fetchSessions(MAIN_CHAT_APP_ID)
    .catch(() => {});
  return true;
}
