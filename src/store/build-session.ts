// A build session, and the rules by which its progress moves.
import { t } from './translate.ts';

interface PhaseRule {
  /** The progress range in percent. */
  min: number;
  max: number;
  /** A session never moves to a phase of a lower rank. */
  rank?: number;
}

const phaseRules = {
  // Only a cancelled pause leads to `idle`, and a pause has no rank.
  idle: { min: 0, max: 0, rank: 0 },
  exploring: { min: 2, max: 15, rank: 1 },
  planning: { min: 15, max: 25, rank: 2 },
  coding: { min: 25, max: 62, rank: 3 },
  // These three alternate until the app passes its checks.
  validating: { min: 62, max: 72, rank: 4 },
  fixing: { min: 65, max: 76, rank: 4 },
  verifying: { min: 70, max: 79, rank: 4 },
  paused: { min: 0, max: 79 },
  awaiting_input: { min: 0, max: 79, rank: 0 },
  packaging: { min: 80, max: 89, rank: 5 },
  installing: { min: 90, max: 99, rank: 6 },
  done: { min: 100, max: 100, rank: 7 },
  error: { min: 0, max: 100 },
} satisfies Record<string, PhaseRule>;

export type BuildPhase = keyof typeof phaseRules;
const ruleOf = (phase: BuildPhase): PhaseRule => phaseRules[phase];

interface ScrollLogEntry {
  text: string;
  timestamp: number;
}

interface BuildActivity extends ScrollLogEntry {
  id: string;
  icon: string;
}

export interface BuildSession {
  appId: string;
  /** Empty for a placeholder. */
  appName: string;
  op: 'create' | 'update';
  phase: BuildPhase;
  /** The chat that the build belongs to. */
  agentId?: string | undefined;
  startedAt: number;
  lastActivityAt: number;
  elapsedSec: number;
  progressPct: number;
  /** The latest milestones, oldest first. */
  activities: BuildActivity[];
  /** What the agent has done, oldest first. */
  scrollLog: ScrollLogEntry[];
  errorMessage?: string;
  toolCallCount: number;
  readToolCount: number;
  writeToolCount: number;
}

const PLACEHOLDER_IDLE_LIMIT_MS = 300_000;
const MAX_ACTIVITIES = 5;
const MAX_LOG_LINES = 20;
const CREEP_AFTER_MS = 3_000;
const FILLER_AFTER_MS = 2_000;

export const isTerminal = ({ phase }: BuildSession) => phase === 'done' || phase === 'error';
export const isWaiting = ({ phase }: BuildSession) =>
  phase === 'paused' || phase === 'awaiting_input';
export const isInProgress = (session: BuildSession) =>
  session.phase !== 'idle' && !isTerminal(session);

/** A placeholder stands for a run whose app is not known yet. */
export const isSyntheticBuildSessionAppId = (appId: string) => appId.startsWith('run-');

export const isStalePlaceholder = (session: BuildSession, now: number) =>
  isSyntheticBuildSessionAppId(session.appId) &&
  now - session.lastActivityAt > PLACEHOLDER_IDLE_LIMIT_MS;

export const isBuildSessionBlockingNewTask = (session: BuildSession, now: number): boolean =>
  isInProgress(session) && !isStalePlaceholder(session, now);

export function newSession(
  fields: Pick<BuildSession, 'appId' | 'appName' | 'op' | 'phase' | 'agentId'>,
): BuildSession {
  const now = Date.now();
  return {
    ...fields,
    startedAt: now,
    lastActivityAt: now,
    elapsedSec: 0,
    progressPct: ruleOf(fields.phase).min || 2,
    activities: [],
    scrollLog: [],
    toolCallCount: 0,
    readToolCount: 0,
    writeToolCount: 0,
  };
}

export function withActivity(
  session: BuildSession,
  icon: string,
  text: string,
  ...logLines: string[]
): BuildSession {
  const timestamp = Date.now();
  const id = `act-${timestamp}-${Math.random().toString(36).slice(2, 5)}`;
  const activities = [...session.activities, { id, icon, text, timestamp }].slice(-MAX_ACTIVITIES);
  return withLog({ ...session, activities }, ...logLines);
}

function withLog(session: BuildSession, ...lines: string[]): BuildSession {
  const entries = lines.map((text) => ({ text, timestamp: Date.now() }));
  return { ...session, scrollLog: [...session.scrollLog, ...entries].slice(-MAX_LOG_LINES) };
}

export function inPhase(
  session: BuildSession,
  phase: BuildPhase,
  enginePct?: number | null,
  agentId = session.agentId,
): BuildSession {
  const lastActivityAt = Date.now();
  const { min, max, rank = Infinity } = ruleOf(phase);
  if (rank < (ruleOf(session.phase).rank ?? 0)) return { ...session, lastActivityAt };
  const target = enginePct && enginePct > 0 ? Math.min(enginePct, max) : min;
  // Resumed work starts its phase afresh.
  const progressPct = isWaiting(session) ? target : Math.max(session.progressPct, target);
  return { ...session, phase, progressPct, lastActivityAt, agentId };
}

const toolCategories = [
  { name: 'search', pattern: /search|grep|glob|find|fetch/i, icon: '🔍', bump: 1 },
  { name: 'write', pattern: /write|edit|patch/i, icon: '✏️', bump: 2 },
  { name: 'read', pattern: /read|list/i, icon: '📖', bump: 1 },
  { name: 'exec', pattern: /exec|bash|terminal|check/i, icon: '⚡', bump: 1.5 },
] as const;
const otherTool = { name: 'other', icon: '🔧', bump: 1 } as const;

export function afterToolCall(session: BuildSession, tool: string, detail?: string): BuildSession {
  const { name, icon, bump } =
    toolCategories.find(({ pattern }) => pattern.test(tool)) ?? otherTool;
  const text = t(`build.${name}`);
  const isRepeated = session.activities.at(-1)?.text === text;
  const listed = isRepeated ? session : withActivity(session, icon, text);
  return {
    ...withLog(listed, detail ? `${tool} ${detail}` : tool),
    toolCallCount: session.toolCallCount + 1,
    readToolCount: session.readToolCount + Number(name === 'read'),
    writeToolCount: session.writeToolCount + Number(name === 'write'),
    progressPct: advanced(session, bump, ruleOf(session.phase).max),
    lastActivityAt: Date.now(),
  };
}

const advanced = ({ progressPct }: BuildSession, step: number, limit: number) =>
  Math.max(progressPct, Math.min(progressPct + step, limit));

const toolPhases: readonly BuildPhase[] = ['coding', 'validating', 'fixing', 'verifying'];

/** Returns the same session when nothing visible has changed. */
export function afterTick(session: BuildSession, now: number): BuildSession {
  const elapsedSec = Math.floor((now - session.startedAt) / 1_000);
  const quietMs = toolPhases.includes(session.phase) ? now - session.lastActivityAt : 0;
  const { min, max } = ruleOf(session.phase);
  // Approaches the end of the phase's range as work is done, without reaching it.
  const effort = session.toolCallCount + session.writeToolCount + elapsedSec / 10;
  const target = Math.floor(min + ((max - min) * effort) / (effort + 10));
  const progressPct =
    target > session.progressPct
      ? advanced(session, 1, target)
      : advanced(session, quietMs > CREEP_AFTER_MS ? 0.3 : 0, max);

  const lastLine = session.scrollLog.at(-1);
  const needsFiller = Math.min(quietMs, now - (lastLine?.timestamp ?? 0)) > FILLER_AFTER_MS;
  if (!needsFiller && elapsedSec === session.elapsedSec && progressPct === session.progressPct) {
    return session;
  }
  const next = { ...session, elapsedSec, progressPct };
  if (!needsFiller) return next;
  const working = t('build.logWorking');
  return withLog(next, lastLine?.text === working ? t('build.logWaiting') : working);
}
