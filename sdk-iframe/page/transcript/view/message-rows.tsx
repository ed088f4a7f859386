import { Button } from '@kivostrell/ui';
import { use, useState } from 'react';
import { redactForDisplay } from '../../../../contracts/authoring/redact.ts';
import { t } from '../../texts/catalog.ts';
import { ActionContext } from '../cards/contexts.ts';
import type { UserRow } from '../rows/row.ts';
import type { SystemSeverity } from '../store/messages.ts';

const maxElementTags = 3;
/** More than this is clamped. */
const longText = { characters: 1200, lines: 14 };

export function UserBubble({ row }: { row: UserRow }) {
  const { text, attachedFiles = [], selectedElements = [] } = row;
  const tags = [
    ...attachedFiles.map((name) => ({ text: `📎 ${name}`, tooltip: name })),
    ...selectedElements.slice(0, maxElementTags).map(({ label, selector }) => ({
      text: t('transcript.selected', { name: label || selector || t('transcript.element') }),
      tooltip: selector || label || '',
    })),
  ];
  return (
    <div className="user-row">
      {tags.length > 0 && (
        <div className="flex max-w-full flex-wrap justify-end gap-1">
          {tags.map((tag, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a message's tags never change
            <Tag key={index} {...tag} />
          ))}
        </div>
      )}
      {text && <div className="user-message">{redactForDisplay(text)}</div>}
    </div>
  );
}

export function ChoiceTag({ label, text }: { label: string; text: string }) {
  const name = label || t('transcript.chosen');
  return (
    <div className="user-row">
      <Tag text={text ? t('transcript.labelled', { label: name, text }) : name} tooltip={text} />
    </div>
  );
}

function Tag({ text, tooltip }: { text: string; tooltip: string }) {
  return (
    <span className="user-tag" title={redactForDisplay(tooltip)}>
      {redactForDisplay(text)}
    </span>
  );
}

export function AssistantBubble({ text }: { text: string }) {
  const [showsAll, setShowsAll] = useState(false);
  const shown = redactForDisplay(text).trim();
  const isLong = shown.length > longText.characters || shown.split('\n').length > longText.lines;
  return (
    <div className="assistant-message">
      <div className={isLong && !showsAll ? 'line-clamp-12' : undefined}>{shown}</div>
      {isLong && !showsAll && (
        <Button size="sm" className="mt-1" onClick={() => setShowsAll(true)}>
          {t('transcript.showAll')}
        </Button>
      )}
    </div>
  );
}

export function TypingDots({ text }: { text: string }) {
  return (
    <div className="flex items-center gap-2">
      <div className="typing-message" role="img" aria-label={t('transcript.typing')}>
        <span />
        <span />
        <span />
      </div>
      <p role="status" className="text-xs text-muted">
        {redactForDisplay(text)}
      </p>
    </div>
  );
}

export function SystemLine({ text, severity }: { text: string; severity: SystemSeverity }) {
  return (
    <div className="system-row" data-severity={severity}>
      {redactForDisplay(text)}
    </div>
  );
}

export function EmptyState() {
  const act = use(ActionContext);
  const prompts = [
    t('transcript.emptyAbilities'),
    t('transcript.emptyIntroduction'),
    t('transcript.emptyNextStep'),
  ];
  return (
    <div className="flex h-full flex-col items-center justify-center gap-4">
      <div className="text-base font-semibold">{t('transcript.emptyTitle')}</div>
      <div className="flex flex-wrap justify-center gap-2">
        {prompts.map((text) => (
          <Button key={text} onClick={() => act({ type: 'followup', text })}>
            {text}
          </Button>
        ))}
      </div>
    </div>
  );
}
