// Routes a message of the main chat by its @-mention.
import {
  type A2AParticipant,
  channelBetween,
  MAIN_PARTICIPANT,
  makeA2AId,
} from '../../../contracts/a2a/records.ts';
import { toEngineLocale } from '../../../contracts/locales.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { type FileReference, filesSinceLastText } from '../../bridge/attachments.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { useSessionStore } from '../../store/sessions/session-store.ts';
import { t } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { sendA2A } from './a2a-client.ts';
import { ensureMainSession } from './a2a-synthetic-inject.ts';
import { sourceOf, writeCard } from './chat-cards.ts';
import {
  buildA2AMentionOptions,
  type MentionRoute,
  resolveA2AMention,
} from './mention-resolver.ts';

/** False when the message is for the main chat's own agent. */
export function sendMention(text: string): boolean {
  const locale = toEngineLocale(useUIStore.getState().locale);
  const route = resolveA2AMention(
    text,
    buildA2AMentionOptions(useAppStore.getState().apps, locale),
  );
  const notice = explainRefusal(text, route);
  const isForApp = route.status === 'ok' && route.participant.kind === 'app';
  if (!notice && !isForApp) return false;

  const { addMessage, getMessages } = useChatStore.getState();
  const files = filesSinceLastText(getMessages(MAIN_CHAT_BUCKET));
  addMessage(MAIN_CHAT_BUCKET, {
    role: 'user',
    content: text,
    ...(notice && { isUndelivered: true }),
  });
  if (notice) addMessage(MAIN_CHAT_BUCKET, { role: 'assistant', content: notice });
  if (isForApp) void deliver(route.participant, route.strippedText || text, files);
  return true;
}

function explainRefusal(text: string, route: MentionRoute): string | undefined {
  if (text === '@') return t('a2a.chooseTarget');
  if (route.status === 'ambiguous') {
    const appIds = route.candidates.map(({ appId }) => appId).join(t('a2a.listSeparator'));
    return t('a2a.ambiguous', { target: route.targetText, appIds });
  }
  // Later in a text, an unknown name is more likely a package scope or a user name.
  if (route.status === 'unsupported' && (route.appName || text.startsWith('@'))) {
    return t('a2a.unsupported', { name: route.appName ?? `@${route.targetText}` });
  }
  return undefined;
}

/** Once the bus has the message, its events update the card. */
async function deliver(to: A2AParticipant, text: string, files: FileReference[]): Promise<void> {
  const draft = {
    id: makeA2AId('msg'),
    correlationId: makeA2AId('corr'),
    channelId: channelBetween(MAIN_PARTICIPANT, to),
    from: MAIN_PARTICIPANT,
    to,
    text,
  } as const;
  writeCard(sourceOf(draft, 'pending'), t('a2a.preparing', { name: to.displayName, text }));
  // A chat without a session is missing from the sidebar, and lost when the user leaves it.
  const { activeSessionId } = useSessionStore.getState();
  const sessionId = activeSessionId ?? (await ensureMainSession().catch(() => null)) ?? undefined;
  const fail = (reason: string) =>
    writeCard(sourceOf(draft, 'failed'), t('a2a.deliveryFailed', { reason }), { sessionId });
  const { appId } = to;
  try {
    const { status, reason = 'unknown' } = await sendA2A({
      ...draft,
      context: { kind: 'conversation', mainAgentId: MAIN_CHAT_BUCKET, appId, sessionId, files },
    });
    if (status === 'rejected') fail(reason);
  } catch (error) {
    fail(messageOf(error));
  }
}
