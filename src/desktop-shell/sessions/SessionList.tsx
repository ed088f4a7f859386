// The conversations with the agent. Up and down go through them, Enter opens one, F2 renames it and
// Delete deletes it.
import { type KeyboardEvent, useEffect, useState } from 'react';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { useKivoAgentBridge } from '../../bridge/bridge-store.ts';
import { type SessionEntry, useSessionStore } from '../../store/sessions/session-store.ts';
import { useT, useUIStore } from '../../store/ui/ui-store.ts';
import { ConfirmDialog } from '../ConfirmDialog.tsx';
import { focusComposer, focusComposerAfterClick } from '../chat/composer/focus.ts';
import { Icon } from '../Icon.tsx';
import {
  removeSession,
  showChat,
  startSessionFromList,
  useLeaveQuestion,
} from './change-session.ts';
import { SessionRow } from './SessionRow.tsx';

const mostWithoutSearch = 8;

export function SessionList() {
  const t = useT();
  const { activeSessionId, ...all } = useSessionStore();
  const [query, setQuery] = useState('');
  const isFound = ({ title }: SessionEntry) =>
    (title || t.untitledSession).toLowerCase().includes(query.trim().toLowerCase());
  const sessions = all.sessions.filter(isFound);
  const archivedSessions = all.archivedSessions.filter(isFound);
  const isLong = all.sessions.length + all.archivedSessions.length > mostWithoutSearch;
  const isChatShown = useUIStore(
    (state) => !state.selectedKivoId && !state.settingsOpen && !state.kivoAgentSettingsOpen,
  );
  const isAgentWaiting = useIsAgentWaiting();
  const [focusedId, setFocusedId] = useState<string | null>(null);
  const [deletedId, askToDelete] = useState<string | null>(null);
  useEngineSessions();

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
    <section aria-label={t.sessions} className="flex min-h-0 flex-1 flex-col">
      <div className="relative mb-1 flex">
        <button
          type="button"
          className="nav-item flex-1 font-medium"
          aria-current={isChatShown && !isActiveListed ? 'page' : undefined}
          onClick={(event) => {
            showChat();
            focusComposerAfterClick(event);
          }}
        >
          {t.chat}
        </button>
        <button
          type="button"
          aria-label={t.newSession}
          title={t.newSession}
          className="absolute top-1 right-1 cursor-pointer rounded-md p-1.5 text-muted hover:bg-(--kivo-interactive-hover) hover:text-primary"
          onClick={() => void startSessionFromList().then(focusComposer)}
        >
          <Icon name="plus" />
        </button>
      </div>
      {(isLong || query) && (
        <input
          type="search"
          value={query}
          aria-label={t.searchSessions}
          placeholder={t.searchSessions}
          className="mb-1.5 w-full rounded-lg border border-line bg-card px-2.5 py-1.5 outline-none placeholder:text-muted focus-visible:border-accent"
          onChange={(event) => setQuery(event.target.value)}
        />
      )}
      <div className="-mx-1 -mt-1 min-h-0 flex-1 overflow-y-auto p-1">
        <ul onKeyDown={moveFocus}>
          {sessions.map((session) => row(session, session.sessionId === tabStop))}
        </ul>
        {query && sessions.length + archivedSessions.length === 0 && (
          <p role="status" className="px-2.5 py-1.5 text-xs text-muted">
            {t.noSessionFound}
          </p>
        )}
        {archivedSessions.length > 0 && (
          <details className="mt-2" open={query ? true : undefined}>
            <summary className="cursor-pointer rounded-md px-2.5 py-1 text-xs text-muted hover:text-primary">
              {t.archivedSessions} ({archivedSessions.length})
            </summary>
            <ul onKeyDown={moveFocus}>{archivedSessions.map((session) => row(session, true))}</ul>
          </details>
        )}
      </div>
      <DeleteQuestion
        session={[...all.sessions, ...all.archivedSessions].find(
          ({ sessionId }) => sessionId === deletedId,
        )}
        onAnswered={() => askToDelete(null)}
      />
      <LeaveQuestion />
    </section>
  );
}

function DeleteQuestion(props: { session: SessionEntry | undefined; onAnswered(): void }) {
  const { session, onAnswered } = props;
  const t = useT();
  const title = session?.title || t.untitledSession;
  return (
    <ConfirmDialog
      isOpen={session !== undefined}
      title={t.deleteSessionQuestion.replace('%s', () => title)}
      detail={t.deleteSessionDetail}
      confirmLabel={t.deleteSession}
      cancelLabel={t.cancel}
      onAnswer={(isConfirmed) => {
        onAnswered();
        if (isConfirmed && session) void removeSession(session.sessionId, 'deleteSession');
      }}
    />
  );
}

function LeaveQuestion() {
  const t = useT();
  const answer = useLeaveQuestion((state) => state.answer);
  return (
    <ConfirmDialog
      isOpen={answer !== null}
      title={t.leaveQuestion}
      detail={t.leaveDetail}
      confirmLabel={t.leaveSession}
      cancelLabel={t.staySession}
      onAnswer={(mayLeave) => answer?.(mayLeave)}
    />
  );
}

function useIsAgentWaiting(): boolean {
  const isCallWaiting = useKivoAgentBridge(({ activeGateId }) => activeGateId !== null);
  const isDecisionOpen = useUIStore(({ activeGate }) => activeGate !== null);
  return isCallWaiting || isDecisionOpen;
}

/** The engine names and orders its sessions while it works. */
function useEngineSessions(): void {
  const moment = useKivoAgentBridge(({ engineStatus, sending, runPhase }) => {
    if (engineStatus !== 'running') return null;
    if (!sending) return 'silent';
    return runPhase === null || runPhase === 'starting' ? 'starting' : 'at work';
  });
  useEffect(() => {
    if (!moment || moment === 'starting') return;
    const { currentAppId, fetchSessions } = useSessionStore.getState();
    // The chat that the page has kept shows more than the engine's transcript of it, which is only
    // replayed into an empty chat then.
    if (!currentAppId) useSessionStore.setState({ currentAppId: MAIN_CHAT_APP_ID });
    void fetchSessions(MAIN_CHAT_APP_ID);
  }, [moment]);
}

function moveFocus(event: KeyboardEvent<HTMLUListElement>): void {
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-session]')];
  const at = rows.indexOf(event.target as HTMLElement);
  if (at < 0) return;
  const targets: Record<string, number> = {
    ArrowDown: Math.min(at + 1, rows.length - 1),
    ArrowUp: Math.max(at - 1, 0),
    Home: 0,
    End: rows.length - 1,
  };
  const target = targets[event.key];
  if (target === undefined) return;
  event.preventDefault();
  rows[target]?.focus();
}
