// Follows a run's work on apps: which ones it writes and announces, and how far the build is.
import type { OpPhase } from '@kivostrell/kivoagent/events';
import { RunActivityTracker } from '../../../contracts/engine/run-activity.ts';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import type { RoutedAgentEvent } from '../../../contracts/ipc/engine.ts';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isRecord, isText } from '../../../contracts/records.ts';
import { appNameOf } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { isBeingCreated } from '../../store/authoring/creations.ts';
import {
  type BuildPhase,
  type BuildSession,
  useBuildProgress,
} from '../../store/build-progress.ts';
import { isInProgress, isWaiting } from '../../store/build-session.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { extractToolDetail } from '../event-text.ts';
import type { FoundMarker } from '../marker-reader.ts';
import { isFromUser, type PendingRun } from '../run-types.ts';
import type { ReadyMarker } from './apply-patch.ts';

const WRITING_TOOLS = ['write_file', 'edit_file', 'delete_file'];

const phaseOfEngine: Partial<Record<OpPhase, BuildPhase>> = {
  reading: 'exploring',
  planning: 'planning',
  writing: 'coding',
  editing: 'coding',
  verifying: 'validating',
  probing: 'verifying',
  rendering: 'verifying',
};

const phaseOfStep: Record<string, BuildPhase | undefined> = {
  planning: 'planning',
  building: 'coding',
  verifying: 'validating',
  fixing: 'fixing',
};

const signalOfEvent: Partial<Record<RoutedAgentEvent['type'], string>> = {
  delta: 'delta',
  tool_start: 'tool_start',
  tool_progress: 'tool_update',
  tool_end: 'tool_result',
};

const progress = () => useBuildProgress.getState();

export class BuildTracking {
  /** The apps to install when the run completes, each with its last ready marker. */
  readonly deliveries = new Map<string, ReadyMarker | undefined>();
  /** A tool has succeeded that may have changed something, in an app or elsewhere. */
  hasActed = false;
  readonly #run: PendingRun;
  readonly #appIds: Set<string>;
  /** The app that each writing tool call is aimed at. */
  readonly #writes = new Map<string, string>();
  /** The apps that this run, or the one that it has resumed, has written. */
  readonly #changedApps = new Set<string>();
  /** A tool has succeeded whose effects cannot be attributed to one app. */
  #hasUnknownEffects = false;
  readonly #activity = new RunActivityTracker();

  constructor(run: PendingRun) {
    this.#run = run;
    this.#appIds = new Set([run.appId]);
    this.#activity.startRun(run.runId);
    // A build that asked a question goes on in the next run of its chat.
    const waiting = progress().sessions.kivoagent;
    // Confirming its plan has already moved it to `coding`.
    if (waiting?.agentId === run.agentId && (isWaiting(waiting) || waiting.phase === 'coding')) {
      this.#appIds.add(waiting.appId);
      progress().updatePhase('kivoagent', 'planning');
    }
  }

  /** The build in progress, if it is this run's. */
  get session(): BuildSession | undefined {
    const session = progress().sessions.kivoagent;
    return session && isInProgress(session) && this.#appIds.has(session.appId)
      ? session
      : undefined;
  }

  mayHaveChanged(appId: string): boolean {
    return this.#hasUnknownEffects || this.#changedApps.has(appId);
  }

  /**
   * Whether a marker may reach into the app with a script or a patch. A stranger's text that the
   * model repeats may hold such a marker too.
   */
  mayOperate(appId: string, { name, isQuoted }: FoundMarker): boolean {
    const isOwn = appId === this.#run.appId || this.#changedApps.has(appId);
    if (!isOwn || isQuoted) console.warn(`[KivoAgent] ignored a quoted ${name} for ${appId}`);
    return isOwn && !isQuoted;
  }

  takeMarker(marker: FoundMarker): void {
    const { name, payload } = marker;
    if (name === 'KIVO_PAUSE' || name === 'KIVO_PROBE') return;
    const parsed = parseJson(payload);
    const fields = isRecord(parsed) ? parsed : {};
    const appId = isText(fields.appId) ? fields.appId : this.#run.appId;
    if (fields.editPatch && !this.mayOperate(appId, marker)) return;
    if (!this.#join(appId)) return;
    if (name === 'KIVO_APP_READY') this.deliveries.set(appId, fields);
    else this.#advance(phaseOfStep[String(fields.status)]);
  }

  takeEvent(event: RoutedAgentEvent): void {
    const { runId } = this.#run;
    if (event.type === 'phase') {
      // The engine repeats its phase even while the model is silent, which must not feed the watchdog.
      const isStalled = this.#activity.getActivity(runId)?.kind === 'stalled';
      if (!isStalled) this.#advance(phaseOfEngine[event.phase]);
      return;
    }
    this.#activity.pushSignal({ runId, activity: signalOfEvent[event.type] ?? event.type });
    if (event.type === 'tool_end' && !event.isError) {
      this.hasActed ||= !event.onlyReads;
      const appId = this.#writes.get(event.toolCallId);
      if (appId) this.noteChange(appId);
      else this.#hasUnknownEffects ||= !event.onlyReads;
    }
    if (event.type !== 'tool_start') return;
    if (WRITING_TOOLS.includes(event.name)) this.#noteWrite(event.toolCallId, event.input);
    if (this.session) {
      progress().addToolActivity('kivoagent', event.name, extractToolDetail(event.input));
    }
  }

  noteChange(appId: string): void {
    this.#changedApps.add(appId);
    if (!this.deliveries.has(appId)) this.deliveries.set(appId, undefined);
  }

  #noteWrite(toolCallId: string, input: unknown): void {
    const path = isRecord(input) ? String(input.path).trim() : '';
    const appId = /^(?:\.[/\\])?apps[/\\]([^/\\]+)/.exec(path)?.[1] ?? this.#run.appId;
    if (!this.#join(appId)) return;
    this.#writes.set(toolCallId, appId);
    this.#advance('coding');
  }

  /** A main chat run becomes a build when it first turns to an app. False if that is no app. */
  #join(appId: string): boolean {
    if (appId === MAIN_CHAT_APP_ID || !/^\w[\w.-]*$/.test(appId)) return false;
    this.#appIds.add(appId);
    const shown = progress().sessions.kivoagent;
    if (isFromUser(this.#run) && !(shown && isInProgress(shown))) {
      openBuildSession(appId, this.#run.agentId, findInstalledApp(appId) ? 'update' : 'create');
    }
    return true;
  }

  /** Without a new phase, the build's watchdog is only told that the run is alive. */
  #advance(phase: BuildPhase | undefined): void {
    const { session } = this;
    if (session && !isWaiting(session)) progress().updatePhase('kivoagent', phase ?? session.phase);
  }
}

export function openBuildSession(appId: string, agentId: string, op: BuildSession['op']): void {
  // The store ignores a start right after the same app's last build, taking it for a late event.
  if (progress().sessions.kivoagent?.phase === 'done') progress().clearSession('kivoagent');
  progress().startSession('kivoagent', appId, displayNameOf(appId), op, agentId);
}

/** Forgets the build of the chat's agent. A creation in the app builder goes on and keeps its own. */
export function dropBuildSession(): void {
  const { sessions, clearSession } = progress();
  if (!isBeingCreated(sessions.kivoagent?.appId ?? '')) clearSession('kivoagent');
}

export function findInstalledApp(appId: string) {
  const app = useAppStore.getState().getApp(appId);
  return app?.status === 'draft' ? undefined : app;
}

/** An app that is not listed yet goes by the words of its id. */
export function displayNameOf(appId: string): string {
  const app = useAppStore.getState().getApp(appId);
  if (app) return appNameOf(app, useUIStore.getState().locale);
  return appId.replace(/^app\.local\.(?:app-)?/, '').replaceAll('-', ' ');
}
