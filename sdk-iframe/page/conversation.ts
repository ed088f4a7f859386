// Opening an app's conversation, and clearing it.
import { takeBackUploads } from './composer/submit.ts';
import { restoreUnsentText } from './composer/unsent-text.ts';
import { addNotice } from './items.ts';
import { owedMessages, settleMessages } from './owed-messages.ts';
import { loadTranscript, type TranscriptSources } from './persistence/page-copy.ts';
import { saveNow } from './persistence/save.ts';
import { cancelConfirmation, dropStaleConfirmation } from './prompt/create-confirmation.ts';
import { startQueuedJob, stopRun } from './run/driver.ts';
import { closeDeliveredRun } from './run/end-run.ts';
import { abandonRequests, getState, markChanged, setState, transcript } from './state.ts';
import { t } from './texts/catalog.ts';

export function openConversation(init: TranscriptSources): void {
  const { config, run } = getState();
  // A draft that gets its installed id is still the same conversation.
  const isRenamed = init.transcriptAliasFromAppId === config.appId;
  if (!isRenamed) closeDeliveredRun();
  saveNow();
  if (!isRenamed) {
    dropPendingWork();
    // The run goes on in the server, and the host knows where to resume it.
    setState({ run: null, lastRunId: null });
    run?.controller.abort();
  }
  setState({ config: { ...config, appId: init.appId, appName: '', aliasAppId: '' } });
  transcript.replaceMessages(loadTranscript(init));
  restoreUnsentText(init);
  dropStaleConfirmation();
  markChanged();
}

export function clearConversation(): void {
  dropPendingWork();
  stopRun();
  closeDeliveredRun();
  transcript.clear();
  setState({ lastRunId: null });
  markChanged();
  saveNow();
}

/** Stops the run, or the message that is on its way to one. A queued message then runs. */
export function stopWork(): void {
  const { run, followUps } = getState();
  const queued = followUps.flatMap(({ messages = [] }) => messages);
  const dropped = owedMessages().filter((message) => !queued.includes(message));
  settleMessages(dropped);
  if (dropped.length > 0 && !run) addNotice(t('chat.stopped'));
  dropPendingMessages();
  stopRun();
  if (!run) startQueuedJob();
}

function dropPendingWork(): void {
  dropPendingMessages();
  setState({ followUps: [] });
}

function dropPendingMessages(): void {
  cancelConfirmation();
  takeBackUploads();
  abandonRequests();
}
