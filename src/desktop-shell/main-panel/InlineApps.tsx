import { type ReactNode, useEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { desktopAPI } from '../../desktop-api.ts';
import { appIdOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import type { CenterView } from './center-view.ts';

/** How a layout shows some apps in place of their views. */
export interface InlineAppRenderer {
  accepts(app: KivoAppEntry): boolean;
  render(app: KivoAppEntry, isHidden: boolean): ReactNode;
}

/**
 * Shows the selected app. It lives on, hidden, behind a page of the shell until the next app is shown.
 * One that the user leaves otherwise goes as soon as it has no work running.
 */
export function InlineApps({ view, apps }: { view: CenterView; apps: InlineAppRenderer }) {
  const shownId = view.kind === 'app' && apps.accepts(view.app) ? appIdOf(view.app) : null;
  const [last, setLast] = useState<OpenApps>({ appId: null, isCovered: false, leftIds: [] });
  const open = followView(last, shownId, view.kind);
  if (open !== last) setLast(open);
  const { appId, leftIds } = open;

  useEffect(() => {
    let isCurrent = true;
    const drop = (id: string) =>
      isCurrent && setLast((it) => ({ ...it, leftIds: it.leftIds.filter((one) => one !== id) }));
    for (const id of leftIds) {
      const idle = desktopAPI()?.appFrame?.whenIdle?.(id) ?? Promise.resolve();
      idle.catch(() => {}).then(() => drop(id));
    }
    return () => {
      isCurrent = false;
    };
  }, [leftIds]);

  const entries = useAppStore(
    useShallow((state) => [appId ?? [], leftIds].flat().flatMap((id) => state.getApp(id) ?? [])),
  );
  return (
    entries
      .filter((app) => app.status === 'active' && apps.accepts(app))
      // In an order that never changes, because a frame reloads when its element is moved.
      .sort((one, other) => (appIdOf(one) < appIdOf(other) ? -1 : 1))
      .map((app) => {
        const isHidden = appIdOf(app) !== shownId;
        // With `display: none`, a frame that is shown again while its page reloads can stay blank.
        const hiding = 'invisible *:absolute *:size-full';
        return (
          <div key={appIdOf(app)} className={`contents ${isHidden ? hiding : ''}`}>
            {apps.render(app, isHidden)}
          </div>
        );
      })
  );
}

interface OpenApps {
  /** The app that is shown, or that a page of the shell covers. */
  appId: string | null;
  isCovered: boolean;
  leftIds: readonly string[];
}

const coveringPages: CenterView['kind'][] = ['model-settings', 'settings', 'marketplace'];

/** Returns the same object if nothing changes. */
function followView(last: OpenApps, shownId: string | null, kind: CenterView['kind']): OpenApps {
  const { appId, isCovered, leftIds } = last;
  if (shownId ? shownId === appId && !isCovered : !appId || isCovered) return last;
  if (!shownId && coveringPages.includes(kind)) return { ...last, isCovered: true };
  const left = appId && appId !== shownId ? [...leftIds, appId] : leftIds;
  return { appId: shownId, isCovered: false, leftIds: left.filter((id) => id !== shownId) };
}
