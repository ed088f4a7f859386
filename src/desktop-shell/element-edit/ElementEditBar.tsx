import { Button, IconButton, Input, trackCapturingPopup } from '@kivostrell/ui';
import { pasteListeners } from '@kivostrell/ui/composer/pasted-texts';
import { isComposing } from '@kivostrell/ui/input-method';
import { X } from 'lucide-react';
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { useT } from '../../store/translate.ts';
import { withElements } from '../chat/composer/element-blocks.ts';
import {
  BAR_WIDTH,
  placeBar,
  quickActionsOf,
  type SelectedElementInfo,
} from './element-request.ts';

interface ElementEditBarProps {
  element: SelectedElementInfo;
  /** `request` is the user's part of the message. */
  onSend(message: string, request: string): void;
  onClose(): void;
}

/** A prompt next to a picked element. It covers the app's area, where a click closes it. */
export function ElementEditBar({ element, onSend, onClose }: ElementEditBarProps) {
  const t = useT();
  const area = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState({ width: innerWidth, height: innerHeight });
  const [draft, setDraft] = useState('');
  useLayoutEffect(() => {
    const container = area.current;
    if (!container) return;
    const observer = new ResizeObserver(([entry]) => entry && setSize(entry.contentRect));
    observer.observe(container);
    setSize(container.getBoundingClientRect());
    return () => observer.disconnect();
  }, []);

  const send = (request: string) => {
    if (!request.trim()) return;
    onSend(withElements([element], request.trim()), request);
    onClose();
  };
  const handleKey = (event: KeyboardEvent) => {
    if (isComposing(event.nativeEvent)) return;
    if (event.key === 'Escape') {
      event.preventDefault();
      onClose();
    } else if (
      event.key === 'Enter' &&
      !event.shiftKey &&
      event.target instanceof HTMLInputElement
    ) {
      event.preventDefault();
      send(draft);
    }
  };

  return (
    <div
      ref={area}
      className="absolute inset-0 z-floating"
      onPointerDown={({ target }) => target === area.current && onClose()}
    >
      <div
        ref={trackCapturingPopup}
        role="dialog"
        aria-label={t('elementEdit.bar')}
        style={{ width: BAR_WIDTH, ...placeBar(element.rect, size) }}
        className="absolute flex max-w-[calc(100%-16px)] flex-col gap-2 rounded-xl border border-line-strong bg-raised p-3 shadow-raised"
        onKeyDown={handleKey}
      >
        <ElementLabel element={element} />
        <div className="flex flex-wrap gap-1.5">
          {quickActionsOf(element.tag).map((action) => (
            <Button key={action} size="sm" onClick={() => send(t(`elementEdit.${action}Request`))}>
              {t(`elementEdit.${action}`)}
            </Button>
          ))}
        </div>
        <div className="flex items-center gap-1.5">
          <Input
            {...pasteListeners}
            autoFocus
            size="sm"
            aria-label={t('elementEdit.placeholder')}
            placeholder={t('elementEdit.placeholder')}
            value={draft}
            onChange={(event) => setDraft(event.target.value)}
          />
          <Button tone="primary" size="sm" disabled={!draft.trim()} onClick={() => send(draft)}>
            {t('shell.send')}
          </Button>
          <IconButton size="sm" icon={X} label={t('shell.close')} onClick={onClose} />
        </div>
      </div>
    </div>
  );
}

function ElementLabel({ element }: { element: SelectedElementInfo }) {
  const { tag, selector, text, breadcrumbs } = element;
  const ancestors = breadcrumbs.slice(-4, -1).map((step) => `${step} › `);
  return (
    <div className="text-xs text-muted">
      {breadcrumbs.length > 0 && (
        <p className="mb-1 truncate font-mono text-[11px]">
          {ancestors.join('')}
          <span className="text-primary">{breadcrumbs.at(-1)}</span>
        </p>
      )}
      <p className="truncate">
        <code className="font-semibold text-done-text">
          {`<${tag.toLowerCase()}${selector.startsWith('#') ? selector : ''}>`}
        </code>
        {text && ` "${text.slice(0, 30)}${text.length > 30 ? '…' : ''}"`}
      </p>
    </div>
  );
}
