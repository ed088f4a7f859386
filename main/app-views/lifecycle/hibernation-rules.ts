import type { AppSurfaceLocation } from '../../../contracts/ipc/app-view.ts';

export interface WcvLifecycleItem {
  appId: string;
  hasView: boolean;
  location: Pick<AppSurfaceLocation, 'kind' | 'hiddenAt'>;
}

interface WcvHibernationPolicy {
  now: number;
  /** A view that has been hidden this long is hibernated whatever the budget. */
  hibernateAfterMs: number;
  /** A view that the user has only just left is spared even above the budget. */
  budgetHibernateAfterMs?: number;
  maxLiveViews: number;
  exemptAppIds?: ReadonlySet<string>;
}

/** The suspended views to hibernate, longest hidden first. Other views only count as live. */
export function selectWcvHibernationCandidates(
  items: readonly WcvLifecycleItem[],
  policy: WcvHibernationPolicy,
): string[] {
  const { now, hibernateAfterMs, budgetHibernateAfterMs = 0, maxLiveViews, exemptAppIds } = policy;
  const live = items.filter(({ hasView, location }) => hasView && location.kind !== 'destroyed');
  const overflow = live.length - maxLiveViews;
  return live
    .flatMap(({ appId, location: { kind, hiddenAt } }) =>
      kind === 'suspended' && hiddenAt !== undefined && !exemptAppIds?.has(appId)
        ? { appId, hiddenMs: now - hiddenAt }
        : [],
    )
    .sort((a, b) => b.hiddenMs - a.hiddenMs)
    .filter(
      ({ hiddenMs }, rank) =>
        hiddenMs >= hibernateAfterMs || (rank < overflow && hiddenMs >= budgetHibernateAfterMs),
    )
    .map(({ appId }) => appId);
}
