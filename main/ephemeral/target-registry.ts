// The temporary hosts that are alive. There are only a few at a time, so lookups scan the table.
import type { EphemeralRunContext } from './run-context.ts';

interface RuntimeTargetEntry {
  readonly context: EphemeralRunContext;
  /** The target is closing: it takes no new work, and ordinary lookups miss it. */
  hidden: boolean;
  inFlightOps: number;
  pageId?: number;
}

interface LookupOptions {
  includeHidden?: boolean;
}

const entries = new Map<string, RuntimeTargetEntry>();

export function register({ context }: { context: EphemeralRunContext }): RuntimeTargetEntry {
  const { viewId, sessionId } = context;
  if (entries.has(viewId) || resolveBySessionId(sessionId, { includeHidden: true })) {
    throw new Error(`TARGET_EXISTS: view ${viewId} or session ${sessionId} is already registered`);
  }
  const entry = { context, hidden: false, inFlightOps: 0 };
  entries.set(viewId, entry);
  return entry;
}

export function unregister(viewId: string): void {
  entries.delete(viewId);
}

export function bindWebContents(viewId: string, pageId: number): void {
  const entry = entries.get(viewId);
  if (entry && !resolveByWebContentsId(pageId, { includeHidden: true })) entry.pageId = pageId;
}

export function markClosing(viewId: string): void {
  const entry = entries.get(viewId);
  if (!entry) return;
  entry.hidden = true;
  entry.context.lifecycleState = 'closing';
}

/** False if the target takes no work. Otherwise call `leaveInFlight` once, however the work ends. */
export function enterInFlight(viewId: string): boolean {
  const entry = resolveByViewId(viewId);
  if (entry) entry.inFlightOps++;
  return entry !== null;
}

export function leaveInFlight(viewId: string): void {
  const entry = entries.get(viewId);
  if (entry?.inFlightOps) entry.inFlightOps--;
}

export const getInFlightCount = (viewId: string) => entries.get(viewId)?.inFlightOps ?? 0;

const list = ({ includeHidden = false }: LookupOptions = {}) =>
  [...entries.values()].filter(({ hidden }) => includeHidden || !hidden);

export const resolveByViewId = (viewId: string, options?: LookupOptions) =>
  list(options).find(({ context }) => context.viewId === viewId) ?? null;

const resolveBySessionId = (sessionId: string, options?: LookupOptions) =>
  list(options).find(({ context }) => context.sessionId === sessionId) ?? null;

const resolveByWebContentsId = (pageId: number, options?: LookupOptions) =>
  list(options).find((entry) => entry.pageId === pageId) ?? null;

const resolveByLogicalAppId = (logicalAppId: string, options?: LookupOptions) =>
  list(options).filter(({ context }) => context.logicalAppId === logicalAppId);

export const findByLegacyAppId = (appId: string) => resolveByLogicalAppId(appId)[0] ?? null;

/** Closing targets included. */
export const listActiveViewIds = () => [...entries.keys()];

export const snapshotForDiagnostic = () =>
  list({ includeHidden: true }).map(({ context, hidden, inFlightOps }) => {
    const { viewId, sessionId, logicalAppId, lifecycleState } = context;
    return { viewId, sessionId, logicalAppId, lifecycleState, hidden, inFlightOps };
  });
