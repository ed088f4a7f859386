import { Button, IconButton, Input } from '@kivostrell/ui';
import { Ellipsis } from 'lucide-react';
import { type KeyboardEvent, lazy, memo, Suspense, useRef, useState } from 'react';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { useSessionStore } from '../../store/sessions/session-store.ts';
import { useT } from '../../store/translate.ts';
import { focusComposerAfterClick } from '../chat/composer/focus.ts';
import { isComposing } from '../chat/composer/input-method.ts';
import { openSession, removeSession } from './change-session.ts';

const RowMenu = lazy(async () => ({ default: (await import('./RowMenu.tsx')).RowMenu }));

interface SessionRowProps {
  sessionId: string;
  /** Empty until the first message names it. */
  title: string;
  isArchived: boolean;
  isCurrent: boolean;
  /** The agent is waiting for an answer there while another page is shown. */
  isWaiting: boolean;
  isTabStop: boolean;
  onFocus(sessionId: string): void;
  onDelete(sessionId: string): void;
}

/** Memoized, because users keep hundreds of conversations. */
export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { sessionId, isArchived, isCurrent, isWaiting, isTabStop, onFocus, onDelete } = props;
  const t = useT();
  const title = props.title || t('sessions.untitledSession');
  const [isRenaming, setRenaming] = useState(false);
  const [menuOpenedBy, setMenuOpenedBy] = useState<'mouse' | 'keyboard' | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  const menuButton = useRef<HTMLButtonElement>(null);

  if (isRenaming) {
    return (
      <li>
        <TitleInput
          title={props.title}
          onDone={(renamed) => {
            setRenaming(false);
            setTimeout(() => button.current?.focus());
            const { renameSession } = useSessionStore.getState();
            if (renamed) void renameSession(MAIN_CHAT_APP_ID, sessionId, renamed);
          }}
        />
      </li>
    );
  }
  const handleKey = (event: KeyboardEvent) => {
    if (event.key === 'F2') setRenaming(true);
    else if (event.key === 'Delete') onDelete(sessionId);
    else return;
    event.preventDefault();
  };
  const archive = () => void removeSession(sessionId, 'archiveSession');
  return (
    <li
      className="group relative"
      onContextMenu={(event) => {
        event.preventDefault();
        setMenuOpenedBy(event.button === 2 ? 'mouse' : 'keyboard');
      }}
    >
      <Button
        ref={button}
        tone="row"
        data-session={sessionId}
        title={title}
        aria-current={isCurrent ? 'page' : undefined}
        tabIndex={isTabStop ? 0 : -1}
        className="pr-8"
        onFocus={() => onFocus(sessionId)}
        onKeyDown={handleKey}
        onClick={(event) => void openSession(sessionId).then(() => focusComposerAfterClick(event))}
      >
        {isWaiting && (
          <span
            role="img"
            aria-label={t('sessions.waitsForAnswer')}
            title={t('sessions.waitsForAnswer')}
            className="size-2 shrink-0 rounded-full bg-accent"
          />
        )}
        <span className="truncate">{title}</span>
      </Button>
      <IconButton
        ref={menuButton}
        icon={Ellipsis}
        label={t('sessions.sessionActions', { title })}
        aria-haspopup="menu"
        aria-expanded={menuOpenedBy !== null}
        tabIndex={isTabStop ? 0 : -1}
        className="absolute top-0.5 right-0.5 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 aria-expanded:opacity-100"
        onClick={({ detail }) => setMenuOpenedBy(detail > 0 ? 'mouse' : 'keyboard')}
      />
      {menuOpenedBy && (
        <Suspense>
          <RowMenu
            anchor={menuButton}
            onRename={() => setRenaming(true)}
            onArchive={isArchived ? undefined : archive}
            onDelete={() => onDelete(sessionId)}
            isOpenedByKeyboard={menuOpenedBy === 'keyboard'}
            onClose={() => setMenuOpenedBy(null)}
          />
        </Suspense>
      )}
    </li>
  );
});

/** Calls `onDone` with the new title, or with an empty string to keep the old one. */
function TitleInput({ title, onDone }: { title: string; onDone(title: string): void }) {
  const t = useT();
  const [text, setText] = useState(title);
  const isDone = useRef(false);
  const finish = (renamed: string) => {
    if (isDone.current) return;
    isDone.current = true;
    onDone(renamed === title ? '' : renamed);
  };
  return (
    <Input
      size="sm"
      autoFocus
      value={text}
      aria-label={t('sessions.sessionTitle')}
      className="my-0.5"
      onFocus={(event) => event.target.select()}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => finish(text.trim())}
      onKeyDown={(event) => {
        if (isComposing(event.nativeEvent)) return;
        if (event.key === 'Enter') finish(text.trim());
        if (event.key === 'Escape') finish('');
      }}
    />
  );
}
