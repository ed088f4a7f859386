// HTML comments that carry data in chat text: cards for the user, answers for the agent.
import { commentSafeJson } from '../../contracts/markers/grammar.ts';

/** One assistant message that the chat renders as a card. */
export const engineMarker = (kind: string, payload: unknown) =>
  `<!--KIVOAGENT_${kind}:${commentSafeJson(payload)}-->`;

/** The user's answer to a card or a question. */
export const actionResponseMarker = (payload: object) =>
  `<!--KIVO_ACTION_RESPONSE:${commentSafeJson(payload)}-->`;
