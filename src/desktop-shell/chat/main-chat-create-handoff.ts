// Sends a main-chat message to the app builder when it asks for a new app, or continues the last one.
import { sanitizeTranscriptContext } from '../../../contracts/authoring/run-request.ts';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { filesSinceLastText } from '../../bridge/attachments.ts';
import { runs } from '../../bridge/run-dispatch.ts';
import { sendMessage } from '../../bridge/send-message.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { appNameOf } from '../../store/apps/app-entry.ts';
import { trackEvent } from '../../store/apps/app-files.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import {
  loadActiveSdkCreateSession,
  type PromptAttachment,
  saveDraftInitialPrompt,
} from '../../store/authoring/create-session.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import type { ChatMessage } from '../../store/chat/message.ts';
import { t } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { sendMention } from '../a2a/send-mention.ts';
import { nameDraft } from '../authoring/draft/draft-name.ts';
import { requestAppChange } from '../main-panel/request-app-change.ts';
import { editApp } from '../sidebar/app-actions.ts';
import { type Handoff, isInsideIframeWindow, postToHost } from './frame/frame-protocol.ts';
import { shouldRouteMainChatToAuthoringFollowup } from './main-chat-create-intent.ts';
import { parseKivoappSlashCommand } from './main-chat-slash-commands.ts';

export async function sendFromMainChat(text: string, agentId: string): Promise<void> {
  const { getMessages, addMessage } = useChatStore.getState();
  const earlier = getMessages(agentId);
  const announce = (content: string) => {
    addMessage(agentId, { role: 'user', content: text });
    addMessage(agentId, { role: 'assistant', content });
  };

  const command = parseKivoappSlashCommand(text);
  if (command) {
    announce(t('authoring.handingOver'));
    return createSdkDraftFromMainChat(command.prompt, earlier);
  }
  if (sendMention(text)) return;
  // Whatever the user says while the agent waits for them is their answer to it.
  const app = runs.isPaused(MAIN_CHAT_APP_ID) ? undefined : getActiveMainChatAuthoringApp();
  if (!app || !shouldRouteMainChatToAuthoringFollowup(text, app)) return sendMessage(text, agentId);
  announce(t('authoring.handedOver', { name: app.appName }));
  handOff({
    type: 'kivostrell:main-chat-authoring-followup',
    appId: app.appId,
    prompt: text,
    attachments: attachmentsOf(earlier),
  });
}

/** The app builder's chats live in the shell's top window. */
const handOff = (handoff: Handoff) => (isInsideIframeWindow() ? postToHost : takeHandoff)(handoff);

export async function takeHandoff(handoff: Handoff): Promise<void> {
  const { prompt, attachments } = handoff;
  const { locale } = useUIStore.getState();
  const promptLength = prompt.length;
  if (handoff.type === 'kivostrell:main-chat-authoring-followup') {
    requestAppChange(handoff.appId, prompt, { attachments });
    trackEvent('main_chat_authoring_followup', { appId: handoff.appId, promptLength, locale });
    return;
  }
  const appId = useAppStore.getState().createDraftApp(locale);
  await desktopAPI()?.noteMainChatHandoff?.(appId);
  saveDraftInitialPrompt(appId, prompt, attachments);
  nameDraft(appId, handoff.request);
  editApp(appId);
  trackEvent('main_chat_create_handoff', { appId, promptLength });
}

/** Only an installed app takes follow-ups. A message about a draft goes to the chat's agent. */
function getActiveMainChatAuthoringApp(): { appId: string; appName: string } | undefined {
  const appId = loadActiveSdkCreateSession()?.installedAppId;
  const app = appId ? useAppStore.getState().getApp(appId) : undefined;
  if (!appId || app?.status !== 'active') return undefined;
  return { appId, appName: appNameOf(app, useUIStore.getState().locale) };
}

async function createSdkDraftFromMainChat(request: string, earlier: readonly ChatMessage[]) {
  const { composeMainChatCreateHandoffPrompt } = await import(
    '../authoring/create-handoff-prompt.ts'
  );
  const prompt = await composeMainChatCreateHandoffPrompt(request, turnsSinceLastHandoff(earlier));
  const attachments = attachmentsOf(earlier);
  handOff({ type: 'kivostrell:main-chat-create-app', request, prompt, attachments });
}

/** What came before an earlier `/kivoapp` and its answer describes another app. */
function turnsSinceLastHandoff(messages: readonly ChatMessage[]) {
  const last = messages.findLastIndex(({ content }) => parseKivoappSlashCommand(content));
  const turns = messages
    .slice(last < 0 ? 0 : last + 2)
    .filter(({ content }) => !content.startsWith('<!--'))
    .map(({ role, content }) => ({ role, text: content }));
  return sanitizeTranscriptContext(turns);
}

const attachmentsOf = (messages: readonly ChatMessage[]): PromptAttachment[] =>
  filesSinceLastText(messages).map(({ path, originalName }) => ({
    path,
    name: originalName ?? path,
  }));
