import { type KeyboardEvent, memo, useRef, useState } from 'react';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { useSessionStore } from '../../store/sessions/session-store.ts';
import { useT } from '../../store/ui/ui-store.ts';
import { focusComposerAfterClick } from '../chat/composer/focus.ts';
import { isComposing } from '../chat/composer/input-method.ts';
import { Icon } from '../Icon.tsx';
import { openSession, removeSession } from './change-session.ts';
import { type MenuEntry, RowMenu } from './RowMenu.tsx';

interface SessionRowProps {
  sessionId: string;
  /** Empty until the first message names it. */
  title: string;
  isArchived: boolean;
  isCurrent: boolean;
  /** The agent has asked something there, and another page hides it. */
  isWaiting: boolean;
  isTabStop: boolean;
  onFocus(sessionId: string): void;
  onDelete(sessionId: string): void;
}

/** Only what has changed is drawn again: people keep hundreds of conversations. */
export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { sessionId, isArchived, isCurrent, isWaiting, isTabStop, onFocus, onDelete } = props;
  const t = useT();
  const title = props.title || t.untitledSession;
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
  const takeKey = (event: KeyboardEvent) => {
    if (event.key === 'F2') setRenaming(true);
    else if (event.key === 'Delete') onDelete(sessionId);
    else return;
    event.preventDefault();
  };
  const rename: MenuEntry = ['pencil', t.renameSession, () => setRenaming(true)];
  const archive: MenuEntry = [
    'archive',
    t.archiveSession,
    () => void removeSession(sessionId, 'archiveSession'),
  ];
  const remove: MenuEntry = ['trash', t.deleteSession, () => onDelete(sessionId)];
  return (
    <li
      className="group relative"
      onContextMenu={(event) => {
        event.preventDefault();
        setMenuOpenedBy(event.button === 2 ? 'mouse' : 'keyboard');
      }}
    >
      <button
        ref={button}
        type="button"
        data-session={sessionId}
        title={title}
        aria-current={isCurrent ? 'page' : undefined}
        tabIndex={isTabStop ? 0 : -1}
        className="nav-item w-full truncate pr-8!"
        onFocus={() => onFocus(sessionId)}
        onKeyDown={takeKey}
        onClick={(event) => void openSession(sessionId).then(() => focusComposerAfterClick(event))}
      >
        {isWaiting && (
          <span
            role="img"
            aria-label={t.waitsForAnswer}
            title={t.waitsForAnswer}
            className="mr-2 inline-block size-2 rounded-full bg-accent"
          />
        )}
        {title}
      </button>
      <button
        ref={menuButton}
        type="button"
        aria-label={t.sessionActions.replace('%s', () => title)}
        aria-haspopup="menu"
        aria-expanded={menuOpenedBy !== null}
        tabIndex={isTabStop ? 0 : -1}
        className="absolute top-1 right-1 cursor-pointer rounded-md p-1.5 text-muted opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 hover:text-primary aria-expanded:opacity-100"
        onClick={({ detail }) => setMenuOpenedBy(detail > 0 ? 'mouse' : 'keyboard')}
      >
        <Icon name="more" />
      </button>
      {menuOpenedBy && (
        <RowMenu
          anchor={menuButton}
          entries={isArchived ? [rename, remove] : [rename, archive, remove]}
          isByKeyboard={menuOpenedBy === 'keyboard'}
          onClose={() => setMenuOpenedBy(null)}
        />
      )}
    </li>
  );
});

/** Answers with the new title, or with nothing when it shall stay. */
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
    <input
      // biome-ignore lint/a11y/noAutofocus: somebody has just asked to type here
      autoFocus
      value={text}
      aria-label={t.sessionTitle}
      className="my-0.5 w-full rounded-lg border border-accent bg-card px-2.5 py-1.5 outline-none"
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
