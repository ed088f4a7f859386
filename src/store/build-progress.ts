// The progress of the one app that is being built or changed, and the watchdog of that build.
import { create } from 'zustand';
import { desktopAPI } from '../desktop-api.ts';
import { isBeingCreated } from './authoring/creations.ts';
import {
  afterTick,
  afterToolCall,
  type BuildPhase,
  type BuildSession,
  inPhase,
  isInProgress,
  isStalePlaceholder,
  isSyntheticBuildSessionAppId,
  isTerminal,
  isWaiting,
  newSession,
  withActivity,
} from './build-session.ts';
import { useChatStore } from './chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from './chat/message.ts';
import { t } from './translate.ts';
import { useUIStore } from './ui/ui-store.ts';

export type { BuildPhase, BuildSession };

const TICK_MS = 1_000;
/** Longer than the browser ever delays the ticks of a hidden page. */
const SLEEP_MS = 120_000;
const STALL_LIMIT_MS = 60 * 60_000;
/** A late start event must not reopen a build that has just finished. */
const REOPEN_GUARD_MS = 4_000;
const LINGER_MS = 5_000;

type Provider = 'kivoagent';

interface BuildProgressState {
  sessions: Record<Provider, BuildSession | null>;
  startSession(
    provider: Provider,
    appId: string,
    appName: string,
    op: BuildSession['op'],
    agentId?: string,
  ): void;
  /** Opens a session if there is none: a phase event can arrive before its run is known. */
  updatePhase(
    provider: Provider,
    newPhase: BuildPhase,
    enginePct?: number | null,
    agentId?: string,
  ): void;
  addToolActivity(provider: Provider, toolName: string, detail?: string): void;
  setPaused(provider: Provider): void;
  setAwaitingInput(provider: Provider): void;
  setPackaging(provider: Provider, appId: string, agentId?: string): void;
  setInstalling(provider: Provider, appId: string, agentId?: string): void;
  setDone(provider: Provider, appId: string, agentId?: string): void;
  setError(provider: Provider, appId: string, message?: string, agentId?: string): void;
  tick(): void;
  clearSession(provider?: Provider): void;
}

export const pauseGateId = (appId: string) => `pause-${appId}`;

export const useBuildProgress = create<BuildProgressState>()((set, get) => {
  let ticker: ReturnType<typeof setInterval> | undefined;
  let tickedAt = 0;
  const current = () => get().sessions.kivoagent;

  /** While the computer slept, the build was not silent. */
  const tickAwake = () => {
    const session = current();
    const missedMs = Date.now() - tickedAt - TICK_MS;
    tickedAt = Date.now();
    if (session && missedMs > SLEEP_MS) {
      put({ ...session, lastActivityAt: Math.min(tickedAt, session.lastActivityAt + missedMs) });
    }
    get().tick();
  };

  const put = (session: BuildSession | null) => {
    const old = current();
    if (session !== old) set({ sessions: { kivoagent: session } });
    if (old?.phase === 'paused' && session?.phase !== 'paused') closePauseGate(old.appId);
    if (session && !ticker) {
      tickedAt = Date.now();
      ticker = setInterval(tickAwake, TICK_MS);
    } else if (!session) {
      clearInterval(ticker);
      ticker = undefined;
    }
  };

  /** The session, if it is this app's or a placeholder, which then takes the app's id. */
  const claim = (appId: string, agentId?: string): BuildSession | undefined => {
    const session = current();
    if (!session) return undefined;
    if (session.appId !== appId && !isSyntheticBuildSessionAppId(session.appId)) return undefined;
    const appName = session.appName || appId;
    return { ...session, appId, appName, agentId: session.agentId ?? agentId };
  };

  const wait = (phase: BuildPhase, icon: string, text: string) => {
    const session = current();
    if (!session || isTerminal(session)) return;
    put(withActivity({ ...session, phase, lastActivityAt: Date.now() }, icon, text));
  };

  const finish = (session: BuildSession) => {
    put(session);
    setTimeout(() => {
      if (current() === session) put(null);
    }, LINGER_MS);
  };

  return {
    sessions: { kivoagent: null },

    startSession(_provider, appId, appName, op, agentId) {
      const old = current();
      if (old?.appId === appId) {
        const isJustDone =
          old.phase === 'done' && Math.abs(Date.now() - old.lastActivityAt) < REOPEN_GUARD_MS;
        if (isInProgress(old) || isJustDone) return;
      }
      const session = newSession({ appId, appName, op, agentId, phase: 'exploring' });
      const text = t(op === 'create' ? 'build.startCreate' : 'build.startUpdate');
      put(withActivity(session, '🚀', text, t('build.logInitializing')));
    },

    updatePhase(_provider, phase, enginePct, agentId) {
      const old = current();
      if (old) {
        if (!isTerminal(old)) put(inPhase(old, phase, enginePct, agentId));
        return;
      }
      const [, appId] = /^edit:(.+):[^:]+$/.exec(agentId ?? '') ?? [];
      const session = appId
        ? newSession({ appId, appName: appId, op: 'update', phase, agentId })
        : newSession({ appId: `run-${Date.now()}`, appName: '', op: 'create', phase, agentId });
      put(withActivity(session, '💭', t('build.understanding'), t('build.logAnalyzing')));
    },

    addToolActivity(_provider, toolName, detail) {
      const session = current();
      if (!session || !isInProgress(session) || isWaiting(session)) return;
      put(afterToolCall(session, toolName, detail));
    },

    setPaused() {
      const session = current();
      // Every pause of an app has the same gate id, and an answered gate is never raised again.
      if (session && session.phase !== 'paused') {
        useUIStore.getState().clearRespondedGate(pauseGateId(session.appId));
      }
      wait('paused', '⏸️', t('buildPhase.paused'));
    },

    setAwaitingInput: () => wait('awaiting_input', '💬', t('buildPhase.awaiting_input')),

    setPackaging(_provider, appId, agentId) {
      const old = current();
      const text = t('buildPhase.packaging');
      // It takes by far the longest.
      const testing = t('build.exec');
      if (old?.appId !== appId) {
        const fields = { appId, appName: appId, op: 'update', phase: 'packaging' } as const;
        const session = newSession({ ...fields, agentId });
        return put(withActivity(session, '📦', text, t('build.logReadingFiles'), testing));
      }
      if (isTerminal(old)) return;
      const session: BuildSession = {
        ...old,
        phase: 'packaging',
        progressPct: 80,
        agentId: old.agentId ?? agentId,
        lastActivityAt: Date.now(),
      };
      const logLines = [t('build.logManifest'), t('build.logReadingPage'), testing];
      put(withActivity(session, '📦', text, ...logLines));
    },

    setInstalling(_provider, appId, agentId) {
      const old = claim(appId, agentId);
      if (!old || isTerminal(old)) return;
      const lastActivityAt = Date.now();
      const session: BuildSession = {
        ...old,
        phase: 'installing',
        progressPct: 90,
        lastActivityAt,
      };
      const logLines = [t('build.logScanning'), t('build.logStoring')];
      put(withActivity(session, '🔧', t('buildPhase.installing'), ...logLines));
    },

    setDone(_provider, appId, agentId) {
      const session = claim(appId, agentId);
      if (!session) return;
      const text = t(session.op === 'create' ? 'build.doneCreate' : 'build.doneUpdate');
      finish(withActivity({ ...session, phase: 'done', progressPct: 100 }, '✅', text));
    },

    setError(_provider, appId, message, agentId) {
      const session = claim(appId, agentId);
      if (!session) return;
      const reason = message?.trim();
      const errorMessage = reason || t('build.failedMessage');
      const failed: BuildSession = { ...session, phase: 'error', errorMessage };
      finish(withActivity(failed, '❌', reason || t('build.failed')));
    },

    tick() {
      const session = current();
      if (!session || isTerminal(session) || isWaiting(session)) return;
      // A cancelled build must not reach the stall limit, which would abort an unrelated run.
      if (session.phase === 'idle') return put(null);
      const now = Date.now();
      if (isStalePlaceholder(session, now)) {
        console.warn(`[build-progress] clearing stale placeholder session ${session.appId}`);
        return put(null);
      }
      const quietMs = now - session.lastActivityAt;
      // The app builder limits its own runs, and aborting the engine would not stop them.
      if (quietMs <= STALL_LIMIT_MS || isBeingCreated(session.appId)) {
        return put(afterTick(session, now));
      }
      const minutes = Math.floor(quietMs / 60_000);
      console.warn(`[build-progress] ${session.appId} stalled for ${minutes} minutes`);
      const message = `Task timed out — no response for ${minutes} minutes`;
      get().setError('kivoagent', session.appId, message);
      notifyStallTimeout(session, minutes).catch((error) =>
        console.error('[build-progress] Failed to notify stall timeout:', error),
      );
    },

    clearSession: () => put(null),
  };
});

/** The question must not outlive the pause that it belongs to. */
function closePauseGate(appId: string): void {
  useUIStore.getState().closeGates(({ id }) => id === pauseGateId(appId));
}

async function notifyStallTimeout({ agentId }: BuildSession, minutes: number): Promise<void> {
  await desktopAPI()
    ?.kivoagentAbort?.('timeout')
    .catch(() => {});
  const content = t('build.stalled', { minutes });
  useChatStore.getState().addMessage(agentId ?? MAIN_CHAT_BUCKET, { role: 'assistant', content });
}
