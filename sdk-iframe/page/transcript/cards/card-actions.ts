/** What the user did in the transcript. `cardId` is always the id of the card's transcript item. */
export type CardAction =
  /** Send the text as the user's next message: a retry button, a feedback or suggestion chip. */
  | { type: 'followup'; text: string }
  | { type: 'ask_option'; cardId: string; optionId: string; label: string; prompt: string }
  | { type: 'ask_focus_input'; cardId: string; optionId: string }
  | { type: 'plan_approve' | 'plan_regenerate' | 'plan_reject'; cardId: string; planId: string }
  | { type: 'plan_feedback'; cardId: string; planId: string; feedback: string }
  /** `itemId` is the item's id, or `idx-` and its position. */
  | { type: 'pending_insert' | 'pending_delete'; cardId: string; itemId: string }
  | { type: 'pending_edit'; cardId: string; itemId: string; text: string };
