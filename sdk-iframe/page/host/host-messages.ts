import { notePasted } from '@kivostrell/ui/composer/pasted-texts';
import type { AuthoringPageMessage } from '../../../contracts/authoring/page-messages.ts';
import { isRecord, textsOf } from '../../../contracts/records.ts';
import { prefillComposer, setReadOnly } from '../composer/input.ts';
import { submitComposer } from '../composer/submit.ts';
import { takeOver } from '../composer/take-over.ts';
import { clearConversation, stopWork } from '../conversation.ts';
import { addDiscardNotice } from '../items.ts';
import { setSelection } from '../prompt/selection.ts';
import { sendMessage } from '../prompt/send-message.ts';
import { noteHostSignal } from '../run/end-run.ts';
import { markChanged, transcript } from '../state.ts';
import { answerRequest, channel } from './channel.ts';
import { applyInit } from './init.ts';
import { followPreferences } from './preferences.ts';
import { RUNTIME_MODE_REQUEST } from './runtime-mode.ts';

/** Acts on a window message if it comes from the page's host. */
export function receiveHostMessage(event: MessageEvent): void {
  if (channel.acceptInitMessage(event) || channel.verifyParentMessage(event)) dispatch(event.data);
}

function dispatch(message: AuthoringPageMessage): void {
  if ('pastedTexts' in message) textsOf(message.pastedTexts).forEach(notePasted);
  switch (message.type) {
    case 'init':
      if (isRecord(message.config)) applyInit(message.config);
      break;
    case 'send':
      if (typeof message.prompt !== 'string') break;
      sendMessage(message.prompt, {
        localPaths: textsOf(message.localPaths),
        attachedFiles: textsOf(message.attachedFiles),
        isBuildRequest: message.isBuildRequest === true,
        ownWords: message.ownWords,
      });
      break;
    case 'abort':
      stopWork();
      break;
    case 'clear':
      clearConversation();
      break;
    case 'theme':
      followPreferences(message);
      break;
    case 'prefill':
      if (typeof message.prompt === 'string') prefillComposer(message.prompt);
      break;
    case 'take_over':
      takeOver(message, submitComposer);
      break;
    case 'read_only':
      setReadOnly(message.readOnly === true);
      break;
    case 'selected_elements':
      setSelection(message.elements);
      break;
    case 'set_runtime_mode':
      answerRequest(RUNTIME_MODE_REQUEST, message);
      break;
    case 'runtime_mode_denied':
      answerRequest(RUNTIME_MODE_REQUEST);
      break;
    case 'pick-directory-result':
    case 'prepare_prompt_result':
      answerRequest(message.requestId, message);
      break;
    case 'host_app_ready':
      noteHostSignal('ready', message.runId);
      break;
    case 'host_app_ready_timeout':
      noteHostSignal('timeout', message.runId);
      break;
    case 'changes_discarded':
      addDiscardNotice();
      break;
    case 'set_dev_mode':
      transcript.setDevMode(Boolean(message.on));
      markChanged();
      break;
  }
}
