import { Button } from '@kivostrell/ui';
import { Pause, TriangleAlert } from 'lucide-react';
import { sendWaitingMessages } from '../../bridge/send-message.ts';
import { useKivoAgentBridge } from '../../store/bridge-store.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import {
  type ImageOmittedBadge as ImageOmitted,
  MAIN_CHAT_BUCKET,
} from '../../store/chat/message.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import type { Translate } from '../../texts/catalog.ts';

/** Some of the turn's images were not sent to the model. */
export function ImageOmittedBadge({ badge }: { badge: ImageOmitted }) {
  const t = useT();
  return (
    <div className="message-badge" data-tone="warning">
      <TriangleAlert className="size-3.5" />
      {buildImageOmittedLabel(badge, t)}
      <Button
        tone="warning"
        size="sm"
        onClick={() => useUIStore.getState().openKivoAgentSettings()}
      >
        {t('messages.switchModel')}
      </Button>
    </div>
  );
}

function buildImageOmittedLabel(
  { omitted_count, model, reason }: ImageOmitted,
  t: Translate,
): string {
  const keys = {
    model_text_only: 'messages.imagesOmitted',
    refused: 'messages.imagesRefused',
    cron_blocked: 'messages.imagesBlocked',
  } as const;
  return t(keys[reason], { count: omitted_count || 1, model: model || 'unknown' });
}

/** For the newest message that found no model, once there is one. */
export function ResendButton({ messageId }: { messageId: string }) {
  const t = useT();
  const isConfigured = useKivoAgentBridge((state) => state.configured);
  const isNewest = useChatStore(
    (state) =>
      state.getMessages(MAIN_CHAT_BUCKET).findLast(({ awaitsModel }) => awaitsModel)?.id ===
      messageId,
  );
  if (!isConfigured || !isNewest) return null;
  return (
    <Button size="sm" onClick={() => void sendWaitingMessages()}>
      {t('shell.tryAgain')}
    </Button>
  );
}

/** The answer was cut off. */
export function PartialBadge() {
  const t = useT();
  return (
    <div className="message-badge italic">
      <Pause className="size-3.5" />
      {t('messages.interrupted')}
    </div>
  );
}
