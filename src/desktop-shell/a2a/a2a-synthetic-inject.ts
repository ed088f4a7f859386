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

/** Never rejects: the user has the answer on its card either way. */
export async function injectSyntheticToolTurn(
  envelope: A2AMessageEnvelope,
  completion: A2ACompletion,
): Promise<void> {
  const { correlationId, to, text, context } = envelope;
  if (!isMention(envelope)) return;
  try {
    // The user may have opened another conversation since.
    const activeSessionId = await ensureMainSession();
    const sessionId = activeSessionId && (context?.sessionId ?? activeSessionId);
    if (!sessionId) return;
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
    }
    // The exchange may have given the conversation its title.
    await useSessionStore.getState().fetchSessions(MAIN_CHAT_APP_ID);
  } catch (error) {
    console.warn('[a2a-inject] threw', correlationId, messageOf(error));
  }
}
