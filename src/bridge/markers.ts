// Comments that carry data through a chat's text: cards for people, answers for the agent.

/** One assistant message that the chat draws as a card. */
export const engineMarker = (kind: string, payload: unknown) =>
  `<!--KIVOAGENT_${kind}:${commentSafeJson(payload)}-->`;

/** A person's answer to a card or a question. */
export const actionResponseMarker = (payload: object) =>
  `<!--KIVO_ACTION_RESPONSE:${commentSafeJson(payload)}-->`;

/** JSON that cannot end the comment around it. */
export const commentSafeJson = (payload: unknown) =>
  JSON.stringify(payload).replaceAll('--', '\\u002d\\u002d');
