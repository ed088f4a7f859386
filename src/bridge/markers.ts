// HTML comments that carry data in chat text: cards for the user, answers for the agent.
import { commentSafeJson } from '../../contracts/markers/grammar.ts';

/** Each has a component in `src/desktop-shell/chat/cards.ts`. */
export type CardKind =
  | 'ERROR'
  | 'APP_REJECTED'
  | 'CONFIRM'
  | 'PERMISSION'
  | 'INPUT_REQUEST'
  | 'PLAN'
  | 'WARNING'
  | 'ACTION_OFFER'
  | 'ASSET'
  | 'RUNTIME_INSTALL';

/** One assistant message that the chat renders as a card, or as a file. */
export const engineMarker = (kind: CardKind | 'FILE', payload: unknown) =>
  `<!--KIVOAGENT_${kind}:${commentSafeJson(payload)}-->`;

/** The user's answer to a card or a question. */
export const actionResponseMarker = (payload: object) =>
  `<!--KIVO_ACTION_RESPONSE:${commentSafeJson(payload)}-->`;
