// Buttons that the engine offers after an event. Only one of them can be used, once.
import { Button } from '@kivostrell/ui';
import { useEffect, useState } from 'react';
import { sendActionResponse } from '../../../bridge/action-response.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { t } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { type CardProps, parsePayload } from '../cards.ts';
import { listOf } from '../gates/gate-data.ts';

interface ActionOffer {
  id: string;
  kind: string;
  label: string;
  style?: string;
  params?: { appId?: string };
}

interface ActionOfferData {
  actionId: string;
  offers?: ActionOffer[];
  expiresInMs?: number;
}

export default function ActionOfferRow({ data }: CardProps) {
  const { actionId, offers, expiresInMs = 0 } = parsePayload<ActionOfferData>(data) ?? {};
  const [isExpired, setExpired] = useState(false);
  const [isUsed, setUsed] = useState(false);
  useEffect(() => {
    if (!(expiresInMs > 0)) return;
    const timer = setTimeout(() => setExpired(true), expiresInMs);
    return () => clearTimeout(timer);
  }, [expiresInMs]);
  if (isExpired || listOf(offers).length === 0) return null;
  return (
    <div className="flex flex-wrap gap-2">
      {listOf(offers).map((offer) => (
        <Button
          key={offer.id}
          size="sm"
          tone={offer.style === 'primary' || offer.style === 'danger' ? offer.style : 'secondary'}
          disabled={isUsed}
          onClick={() => {
            setUsed(true);
            acceptOffer(actionId, offer);
          }}
        >
          {offer.label}
        </Button>
      ))}
    </div>
  );
}

function acceptOffer(actionId: string | undefined, { id, kind, params }: ActionOffer): void {
  if (!['qv:open-app', 'qv:edit-app', 'qv:try-feat'].includes(kind)) {
    sendActionResponse({ actionId, offerId: id, params });
    return;
  }
  if (!params?.appId) return;
  const { selectKivo, setEditingAppId } = useUIStore.getState();
  selectKivo(params.appId);
  if (kind !== 'qv:open-app') setEditingAppId(params.appId);
  if (kind === 'qv:try-feat') useChatStore.getState().setInputText(t('cards.addFeature'));
}
