import { Button, IconButton, Input } from '@kivostrell/ui';
import { pasteListeners } from '@kivostrell/ui/composer/pasted-texts';
import { Composition } from '@kivostrell/ui/input-method';
import { List, X } from 'lucide-react';
import { type KeyboardEvent, use, useState } from 'react';
import { redactForDisplay } from '../../../../contracts/authoring/redact.ts';
import { listOf, ownValue } from '../../../../contracts/records.ts';
import { type TextKey, t } from '../../texts/catalog.ts';
import type { Fields } from '../store/messages.ts';
import { ActionContext } from './contexts.ts';
import { type CardProps, recordsOf } from './payload.ts';
import { Header, Pill, type Tone } from './pieces.tsx';

type Semantic = [label: TextKey, tone: Tone];

const append: Semantic = ['cards.pendingAppend', 'info'];
const semantics: Record<string, Semantic> = {
  correct: ['cards.pendingCorrect', 'warning'],
  urgent: ['cards.pendingUrgent', 'danger'],
  credential: ['cards.pendingCredential', 'accent'],
};

export function PendingCard({ cardId, payload }: CardProps) {
  const items = recordsOf(listOf(payload.items), 'items');
  return (
    <div className="card">
      <Header
        icon={List}
        tone="neutral"
        name={t('cards.pendingTitle', { count: items.length })}
        subtitle={t('cards.pendingHint')}
      />
      <ol className="flex flex-col gap-1.5">
        {items.map((item, index) => {
          const itemId = String(item.id || `idx-${index}`);
          return <PendingItem key={itemId} {...{ cardId, itemId, item, index }} />;
        })}
      </ol>
    </div>
  );
}

interface PendingItemProps {
  cardId: string;
  itemId: string;
  item: Fields;
  index: number;
}

function PendingItem({ item, index, ...ids }: PendingItemProps) {
  const act = use(ActionContext);
  const [mode, setMode] = useState<'fresh' | 'editing' | 'returned'>('fresh');
  const [label, tone] = ownValue(semantics, String(item.semantic)) ?? append;
  const endEdit = (text: string) => {
    setMode('returned');
    if (text) act({ type: 'pending_edit', ...ids, text });
  };
  return (
    <li className="flex items-center gap-1.5 text-[13px]">
      <span className="text-xs text-muted">{index + 1}</span>
      <Pill tone={tone}>{t(label)}</Pill>
      {mode === 'editing' ? (
        <InlineEdit initialText={String(item.text ?? '')} onEnd={endEdit} />
      ) : (
        <>
          <span className="min-w-0 flex-1 leading-snug">{redactForDisplay(item.text)}</span>
          <div className="flex">
            <Button tone="quiet" size="sm" onClick={() => act({ type: 'pending_insert', ...ids })}>
              {t('cards.pendingInsert')}
            </Button>
            <Button
              tone="quiet"
              size="sm"
              autoFocus={mode === 'returned'}
              onClick={() => setMode('editing')}
            >
              {t('cards.pendingEdit')}
            </Button>
            <IconButton
              icon={X}
              size="sm"
              label={t('cards.pendingDelete')}
              className="text-danger-text"
              onClick={() => act({ type: 'pending_delete', ...ids })}
            />
          </div>
        </>
      )}
    </li>
  );
}

/** Ends with the new text, or with an empty one if the item stays as it is. */
function InlineEdit({ initialText, onEnd }: { initialText: string; onEnd(text: string): void }) {
  const [text, setText] = useState(initialText);
  const [composition] = useState(() => new Composition());
  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    if (composition.ownsKey(event.nativeEvent)) return;
    // Otherwise Enter would also press the button that takes the focus.
    event.preventDefault();
    onEnd(event.key === 'Enter' ? text.trim() : '');
  };
  return (
    <>
      <Input
        {...pasteListeners}
        autoFocus
        size="sm"
        className="min-w-0 flex-1"
        aria-label={t('cards.pendingEditLabel')}
        value={text}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setText(event.target.value)}
        onCompositionStart={() => composition.start()}
        onCompositionEnd={() => composition.end()}
        onKeyDown={handleKey}
      />
      <Button tone="primary" size="sm" onClick={() => onEnd(text.trim())}>
        {t('cards.pendingSave')}
      </Button>
      <Button tone="quiet" size="sm" onClick={() => onEnd('')}>
        {t('cards.cancel')}
      </Button>
    </>
  );
}
