import { Menu } from '@base-ui/react/menu';
import { type KeyboardEvent, useRef, useState } from 'react';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { type SessionEntry, useSessionStore } from '../../store/sessions/session-store.ts';
import { useT } from '../../store/ui/ui-store.ts';
import { focusComposerAfterClick } from '../chat/composer/focus.ts';
import { isComposing } from '../chat/composer/input-method.ts';
import { Icon, type IconName } from '../Icon.tsx';
import { openSession, removeSession } from './change-session.ts';

interface SessionRowProps {
  session: SessionEntry;
  isCurrent: boolean;
  /** The agent has asked something there, and another page hides it. */
  isWaiting: boolean;
  isTabStop: boolean;
  onFocus(): void;
  onDelete(): void;
}

export function SessionRow(props: SessionRowProps) {
  const { session, isCurrent, isWaiting, isTabStop, onFocus, onDelete } = props;
  const { sessionId, archived } = session;
  const t = useT();
  const title = session.title || t.untitledSession;
  const [isRenaming, setRenaming] = useState(false);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);

  if (isRenaming) {
    return (
      <li>
        <TitleInput
          title={session.title}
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
    else if (event.key === 'Delete') onDelete();
    else return;
    event.preventDefault();
  };
  const items: [IconName, string, () => void][] = [
    ['pencil', t.renameSession, () => setRenaming(true)],
    ...(archived
      ? []
      : ([['archive', t.archiveSession, () => void removeSession(sessionId, 'archiveSession')]] as [
          IconName,
          string,
          () => void,
        ][])),
    ['trash', t.deleteSession, onDelete],
  ];
  return (
    <li
      className="group relative"
      onContextMenu={(event) => {
        event.preventDefault();
        setMenuOpen(true);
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
        onFocus={onFocus}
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
      <Menu.Root open={isMenuOpen} onOpenChange={setMenuOpen}>
        <Menu.Trigger
          aria-label={t.sessionActions.replace('%s', () => title)}
          tabIndex={isTabStop ? 0 : -1}
          className="absolute top-1 right-1 cursor-pointer rounded-md p-1.5 text-muted opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 hover:text-primary data-popup-open:opacity-100"
        >
          <Icon name="more" />
        </Menu.Trigger>
        {/* Beside its conversation, but not cut off by the list. */}
        <Menu.Portal container={button.current?.closest('li')}>
          <Menu.Positioner
            positionMethod="fixed"
            side="bottom"
            align="start"
            sideOffset={4}
            className="z-30"
          >
            <Menu.Popup className="min-w-36 rounded-xl border border-line bg-raised p-1 text-primary shadow-raised outline-none">
              {items.map(([icon, label, act]) => (
                <Menu.Item
                  key={icon}
                  className="flex cursor-pointer items-center gap-2.5 rounded-lg px-2.5 py-1.5 outline-none data-highlighted:bg-(--kivo-interactive-hover)"
                  onClick={act}
                >
                  <Icon name={icon} className="size-4 text-muted" />
                  {label}
                </Menu.Item>
              ))}
            </Menu.Popup>
          </Menu.Positioner>
        </Menu.Portal>
      </Menu.Root>
    </li>
  );
}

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
