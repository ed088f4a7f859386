import { useMemo } from 'react';
import { toEngineLocale } from '../../../../contracts/locales.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { buildA2AMentionOptions } from '../../a2a/mention-resolver.ts';
import { useMentions } from '../../a2a/use-mentions.ts';
import type { ChatPane } from './send-draft.ts';

/** Only the main chat routes mentions, so no other pane offers them. */
export function useChatMentions({ appId, onSendOverride }: ChatPane, draft: string) {
  const apps = useAppStore((state) => state.apps);
  const locale = useUIStore((state) => toEngineLocale(state.locale));
  const isOffered = !appId && !onSendOverride && draft.includes('@');
  const options = useMemo(
    () => (isOffered ? buildA2AMentionOptions(apps, locale) : []),
    [isOffered, apps, locale],
  );
  return useMentions(options, draft, useChatStore.getState().setInputText);
}
