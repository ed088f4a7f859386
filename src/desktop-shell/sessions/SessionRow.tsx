import { Button } from '@kivostrell/ui';
import { type KeyboardEvent, lazy, memo, Suspense, useRef, useState } from 'react';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { useSessionStore } from '../../store/sessions/session-store.ts';
import { useT } from '../../store/translate.ts';
import { focusComposerAfterClick } from '../chat/composer/focus.ts';
import { NameInput } from '../list-rows/NameInput.tsx';
import { RowMenuButton, useRowMenu } from '../list-rows/RowMenuButton.tsx';
import { openSession, removeSession } from './change-session.ts';

const SessionMenu = lazy(async () => ({
  default: (await import('./SessionMenu.tsx')).SessionMenu,
}));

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
  const menu = useRowMenu();
  const button = useRef<HTMLButtonElement>(null);

  if (isRenaming) {
    return (
      <li>
        <NameInput
          label={t('sessions.sessionTitle')}
          name={props.title}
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
      className="group relative [contain-intrinsic-block-size:auto_34px] [content-visibility:auto]"
      onContextMenu={menu.onContextMenu}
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
        onClick={(event) => void openSession(sessionId, () => focusComposerAfterClick(event))}
      >
        {isWaiting && (
          <span
            role="img"
            aria-label={t('sessions.waitsForAnswer')}
            title={t('sessions.waitsForAnswer')}
            className="size-2 shrink-0 rounded-full bg-warn"
          />
        )}
        <span className="truncate">{title}</span>
      </Button>
      <RowMenuButton
        menu={menu}
        label={t('sessions.sessionActions', { title })}
        isTabStop={isTabStop}
      />
      {menu.openedBy && (
        <Suspense>
          <SessionMenu
            menu={menu}
            onRename={() => setRenaming(true)}
            onArchive={isArchived ? undefined : archive}
            onDelete={() => onDelete(sessionId)}
          />
        </Suspense>
      )}
    </li>
  );
});
