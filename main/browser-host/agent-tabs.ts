// How the agent shares the tabs with the user, who comes first.
import { findTabGroup } from './registry.ts';
import { type AgentGuard, TYPING_PAUSE_MS } from './tab.ts';

const findTab = (appId: string, tabHandle: string) => findTabGroup(appId)?.tabs.get(tabHandle);

/** The tab itself, or the one in front that the agent's own click has opened from it. */
export function followAgentTab(appId: string, tabHandle: string): string {
  const active = findTabGroup(appId)?.activeTab;
  const isOfAgent = active?.opener?.id === tabHandle && active.lastActor === 'agent';
  // One that is still empty may be for a file, and close again.
  return isOfAgent && !active.isBlank ? active.id : tabHandle;
}

/** In the tab; without one, anywhere in the browser, such as in its address field. */
export function isUserTyping(appId: string, tabHandle?: string): boolean {
  const group = findTabGroup(appId);
  if (tabHandle) return findTab(appId, tabHandle)?.isUserTyping === true;
  const pages = [
    group?.shellTypedAt,
    ...[...(group?.tabs.values() ?? [])].map((tab) => tab.typedAt),
  ];
  return pages.some((time) => time !== undefined && performance.now() - time < TYPING_PAUSE_MS);
}

/** Whether the tab's page holds what the user has typed there since then, by `performance.now()`. */
export const hasUserText = (appId: string, tabHandle: string, since: number) =>
  (findTab(appId, tabHandle)?.typedAt ?? Number.NEGATIVE_INFINITY) > since;

/** Shows the user that the agent waits for this tab. */
export function showAwaited(appId: string, tabHandle: string, isAwaited: boolean): void {
  const tab = findTab(appId, tabHandle);
  if (!tab || tab.isAwaited === isAwaited) return;
  tab.isAwaited = isAwaited;
  tab.report({ kind: 'attention' });
}

/** The page takes this for a click of the user. Until the next one, `guard` decides what it may do. */
export function noteAgentAction(appId: string, tabHandle: string, guard: AgentGuard): void {
  const tab = findTab(appId, tabHandle);
  if (!tab) return;
  tab.agentGuard = guard;
  tab.noteAction('agent');
}
