// The list of conversations. The arrow keys move the focus, Enter opens a conversation, F2 renames it
// and Delete deletes it.
import type { SessionEntry } from '@kivostrell/kivoagent/interface';
import { Button, ConfirmDialog, cx, IconButton, Input } from '@kivostrell/ui';
import { MessageCircle, SquarePen } from 'lucide-react';
import { type RefObject, useDeferredValue, useEffect, useRef, useState } from 'react';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { useKivoAgentBridge } from '../../store/bridge-store.ts';
import { useHasOpenQuestion } from '../../store/open-question.ts';
import { draftIdOf, useSessionStore } from '../../store/sessions/session-store.ts';
import { useT } from '../../store/translate.ts';
import { placeShown } from '../../store/ui/navigation-slice.ts';
import { readPreference, writePreference } from '../../store/ui/preferences.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { focusComposer, focusComposerAfterClick } from '../chat/composer/focus.ts';
import { moveFocusAmong } from '../list-rows/move-focus.ts';
import { matchesSearch } from '../list-rows/search-names.ts';
import {
  removeSession,
  showChat,
  startSessionFromList,
  useLeaveConfirmation,
} from './change-session.ts';
import { SessionRow } from './SessionRow.tsx';

const HEIGHT_KEY = 'kivo-session-list-height';
const maxRowsWithoutSearch = 8;
const moveFocus = moveFocusAmong('[data-session]');

export function SessionList({ className }: { className?: string }) {
  const t = useT();
  const all = useSessionStore();
  // A click shows at once, also if the conversation takes long to read.
  const activeSessionId = draftIdOf(all);
  const [typedQuery, setQuery] = useState('');
  // Hundreds of rows that come and go with a letter must not hold up the next one.
  const query = useDeferredValue(typedQuery);
  const matchesQuery = ({ title }: SessionEntry) =>
    matchesSearch(title || t('sessions.untitledSession'), query);
  const sessions = all.sessions.filter(matchesQuery);
  const archivedSessions = all.archivedSessions.filter(matchesQuery);
  const isLong = all.sessions.length + all.archivedSessions.length > maxRowsWithoutSearch;
  const isChatShown = useUIStore((state) => placeShown(state) === 'chat');
  const isAgentWaiting = useHasOpenQuestion();
  const [focusedId, setFocusedId] = useState<string | null>(null);
  const [deletedId, askToDelete] = useState<string | null>(null);
  useEngineSessions();
  const [section, keptHeight] = useKeptHeight();

  const isActiveListed = all.sessions.some(({ sessionId }) => sessionId === activeSessionId);
  // The one row that Tab reaches.
  const tabStop = [focusedId, activeSessionId, sessions[0]?.sessionId].find((id) =>
    sessions.some(({ sessionId }) => sessionId === id),
  );
  const row = ({ sessionId, title, archived }: SessionEntry, isTabStop: boolean) => (
    <SessionRow
      key={sessionId}
      sessionId={sessionId}
      title={title}
      isArchived={archived}
      isCurrent={isChatShown && sessionId === activeSessionId}
      isWaiting={isAgentWaiting && !isChatShown && sessionId === activeSessionId}
      isTabStop={isTabStop}
      onFocus={setFocusedId}
      onDelete={askToDelete}
    />
  );
  return (
    <section
      ref={section}
      aria-label={t('sessions.sessions')}
      style={{ height: keptHeight }}
      className={cx('flex flex-col', className)}
    >
      <div className="relative mb-1 flex">
        <Button
          tone="row"
          className="gap-2.5 pr-9 pl-2 font-medium text-primary"
          aria-current={isChatShown && !isActiveListed ? 'page' : undefined}
          onClick={(event) => {
            showChat();
            focusComposerAfterClick(event);
          }}
        >
          <span className="grid size-6 shrink-0 place-items-center rounded-md bg-accent/15 text-accent-text">
            <MessageCircle className="size-3.5" />
          </span>
          <span className="truncate">{t('shell.chat')}</span>
        </Button>
        <IconButton
          icon={SquarePen}
          label={t('sessions.newSession')}
          className="absolute top-0.5 right-0.5"
          onClick={() => void startSessionFromList().then(focusComposer)}
        />
      </div>
      {(isLong || typedQuery) && (
        <Input
          size="sm"
          type="search"
          value={typedQuery}
          aria-label={t('sessions.searchSessions')}
          placeholder={t('sessions.searchSessions')}
          className="mb-1.5"
          onChange={(event) => setQuery(event.target.value)}
        />
      )}
      <div className="-mx-1 -mt-1 min-h-0 flex-1 overflow-y-auto p-1">
        <ul onKeyDown={moveFocus}>
          {sessions.map((session) => row(session, session.sessionId === tabStop))}
        </ul>
        {query && sessions.length + archivedSessions.length === 0 && (
          <p role="status" className="px-2.5 py-1.5 text-xs text-muted">
            {t('sessions.noSessionFound')}
          </p>
        )}
        {archivedSessions.length > 0 && (
          <details className="mt-2" open={query ? true : undefined}>
            <summary className="cursor-pointer rounded-md px-2.5 py-1 text-xs text-muted hover:text-primary">
              {t('sessions.archivedSessions')} ({archivedSessions.length})
            </summary>
            <ul onKeyDown={moveFocus}>{archivedSessions.map((session) => row(session, true))}</ul>
          </details>
        )}
      </div>
      <DeleteConfirmation
        session={[...all.sessions, ...all.archivedSessions].find(
          ({ sessionId }) => sessionId === deletedId,
        )}
        onAnswered={() => askToDelete(null)}
      />
      <LeaveConfirmation />
    </section>
  );
}

function DeleteConfirmation(props: { session: SessionEntry | undefined; onAnswered(): void }) {
  const { session, onAnswered } = props;
  const t = useT();
  const title = session?.title || t('sessions.untitledSession');
  return (
    <ConfirmDialog
      open={session !== undefined}
      title={t('sessions.deleteSessionQuestion', { title })}
      description={t('sessions.deleteSessionDetail')}
      confirmLabel={t('sessions.deleteSession')}
      cancelLabel={t('sessions.cancel')}
      onAnswer={(isConfirmed) => {
        onAnswered();
        if (isConfirmed && session) void removeSession(session.sessionId, 'deleteSession');
      }}
    />
  );
}

export function LeaveConfirmation() {
  const t = useT();
  const answer = useLeaveConfirmation((state) => state.answer);
  return (
    <ConfirmDialog
      open={answer !== null}
      title={t('sessions.leaveQuestion')}
      description={t('sessions.leaveDetail')}
      confirmLabel={t('sessions.leaveSession')}
      cancelLabel={t('sessions.staySession')}
      onAnswer={(mayLeave) => answer?.(mayLeave)}
    />
  );
}

/** Refetches the list when a run starts or ends, because the engine renames and reorders sessions. */
function useEngineSessions(): void {
  const activity = useKivoAgentBridge(({ engineStatus, configured, sending, runPhase }) => {
    const isEngineExpected = configured && engineStatus !== 'error';
    if (isEngineExpected && engineStatus !== 'running') return null;
    if (!sending) return 'idle';
    return runPhase === null || runPhase === 'starting' ? 'starting' : 'working';
  });
  useEffect(() => {
    if (!activity || activity === 'starting') return;
    const { currentAppId, fetchSessions } = useSessionStore.getState();
    // The persisted chat holds more than the engine's transcript. With the app id already set, the
    // transcript is replayed only into an empty chat.
    if (!currentAppId) useSessionStore.setState({ currentAppId: MAIN_CHAT_APP_ID });
    void fetchSessions(MAIN_CHAT_APP_ID);
  }, [activity]);
}

/** The sessions arrive late. Their place is kept, or the apps below would move then. */
function useKeptHeight(): [RefObject<HTMLElement | null>, number | undefined] {
  const section = useRef<HTMLElement>(null);
  const [lastHeight] = useState(() => Number(readPreference(HEIGHT_KEY)) || undefined);
  const sessions = useSessionStore((state) => state.sessions);
  const hasArrived = sessions !== useSessionStore.getInitialState().sessions;
  useEffect(() => {
    if (hasArrived && sessions) writePreference(HEIGHT_KEY, `${section.current?.offsetHeight}`);
  }, [hasArrived, sessions]);
  return [section, hasArrived ? undefined : lastHeight];
}
