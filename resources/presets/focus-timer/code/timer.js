// The timer's rules. It stores when a session ends instead of counting seconds, so it stays right
// while the app is hidden or closed.

const SESSIONS_PER_LONG_BREAK = 4;

export const initialTimer = {
  mode: 'focus',
  minutes: { focus: 25, shortBreak: 5, longBreak: 15 },
  /** Set while running. */
  endsAt: null,
  /** Set while paused. */
  pausedMs: null,
  /** Finished focus sessions by local date: { minutes, sessions }. */
  days: {},
};

export const lengthMs = (timer) => timer.minutes[timer.mode] * 60_000;
export const isIdle = (timer) => timer.endsAt === null && timer.pausedMs === null;
export const reset = (timer, mode = timer.mode) => ({ ...timer, mode, endsAt: null, pausedMs: null });

export function remainingMs(timer) {
  if (timer.endsAt === null) return timer.pausedMs ?? lengthMs(timer);
  return Math.max(timer.endsAt - Date.now(), 0);
}

export function toggle(timer) {
  return timer.endsAt === null
    ? { ...timer, endsAt: Date.now() + remainingMs(timer), pausedMs: null }
    : { ...timer, endsAt: null, pausedMs: remainingMs(timer) };
}

/** Books a focus session on the day that it ended, and prepares the next session. */
export function finish(timer) {
  if (timer.mode !== 'focus') return reset(timer, 'focus');
  const date = new Date(timer.endsAt);
  const before = totalsOn(timer, date);
  const totals = { minutes: before.minutes + timer.minutes.focus, sessions: before.sessions + 1 };
  const next = totals.sessions % SESSIONS_PER_LONG_BREAK === 0 ? 'longBreak' : 'shortBreak';
  return { ...reset(timer, next), days: { ...timer.days, [dayKey(date)]: totals } };
}

/** Oldest first, today last. */
export function lastSevenDays(timer) {
  return [6, 5, 4, 3, 2, 1, 0].map((daysAgo) => {
    const date = new Date();
    date.setDate(date.getDate() - daysAgo);
    return { date, ...totalsOn(timer, date) };
  });
}

const totalsOn = (timer, date) => timer.days[dayKey(date)] ?? { minutes: 0, sessions: 0 };
const dayKey = (date) => `${date.getFullYear()}-${date.getMonth() + 1}-${date.getDate()}`;
