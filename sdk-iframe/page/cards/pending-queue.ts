// The buttons of a `pending` card. They change only the card's own list.
import { isRecord, listOf } from '../../../contracts/records.ts';
import { addNotice, cardsOf, replaceItem } from '../items.ts';
import { markChanged } from '../state.ts';
import { t } from '../texts/catalog.ts';
import type { CardAction } from '../transcript/cards/card-actions.ts';

export function changePendingQueue(action: Extract<CardAction, { itemId: string }>): void {
  const card = cardsOf('pending').find(({ id }) => id === action.cardId);
  if (!card) return;
  const items = listOf(card.payload.items).filter(isRecord);
  const index = items.findIndex(({ id }, at) => String(id || `idx-${at}`) === action.itemId);
  if (index < 0) {
    addNotice(t('chat.pendingGone'));
    return;
  }

  const [item] = items.splice(index, 1);
  if (action.type === 'pending_edit') items.splice(index, 0, { ...item, text: action.text });
  if (action.type === 'pending_insert') {
    items.unshift({ ...item });
    addNotice(t(index === 0 ? 'chat.pendingAlreadyFirst' : 'chat.pendingMovedUp'));
  }
  card.payload = { ...card.payload, items };
  if (items.length === 0) replaceItem(card.id);
  markChanged();
}
