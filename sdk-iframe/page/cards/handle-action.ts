import { focusComposer } from '../composer/input.ts';
import { submitComposer } from '../composer/submit.ts';
import {
  CONFIRM_CREATE,
  startConfirmedCreate,
  WAIT_CREATE,
  waitForSupplement,
} from '../prompt/create-confirmation.ts';
import { handlePlanAction } from '../prompt/plan-actions.ts';
import { sendMessage } from '../prompt/send-message.ts';
import { getState } from '../state.ts';
import type { CardAction } from '../transcript/cards/card-actions.ts';
import { answerByOption } from './ask-decision.ts';
import { changePendingQueue } from './pending-queue.ts';

/** Acts on a control in the transcript. */
export function handleCardAction(action: CardAction): void {
  switch (action.type) {
    case 'followup':
      // The model may have written the text, and only the user names local files.
      sendMessage(action.text.trim(), { ownWords: '' });
      break;
    case 'ask_option':
      if (!getState().pendingCreate) answerByOption(action);
      else if (action.prompt === CONFIRM_CREATE) {
        // The card asks for corrections in that box, so its text belongs to the request.
        void submitComposer({ isBuildRequest: true }).then(startConfirmedCreate);
      } else if (action.prompt === WAIT_CREATE) waitForSupplement();
      // The card has gone, and the focus with it.
      focusComposer();
      break;
    case 'ask_focus_input':
      focusComposer();
      break;
    case 'plan_approve':
    case 'plan_feedback':
    case 'plan_regenerate':
    case 'plan_reject':
      handlePlanAction(action);
      focusComposer();
      break;
    case 'pending_insert':
    case 'pending_delete':
    case 'pending_edit':
      changePendingQueue(action);
      break;
  }
}
