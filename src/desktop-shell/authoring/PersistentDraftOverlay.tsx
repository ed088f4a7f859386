import { useShallow } from 'zustand/react/shallow';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useCreations } from '../../store/authoring/creations.ts';
import { DraftCreateView } from './draft/DraftCreateView.tsx';

/** The selected draft's screen and, hidden, those of the creations that go on in the background. */
export function PersistentDraftOverlay({ visibleAppId }: { visibleAppId: string | null }) {
  const creating = useCreations((state) => state.appIds);
  const wanted = new Set(visibleAppId ? [...creating, visibleAppId] : creating);
  // Sorted, because a frame reloads when its element is moved.
  const appIds = useAppStore(useShallow((state) => [...wanted].filter(state.getApp).sort()));
  return appIds.map((appId) => (
    <div
      key={appId}
      hidden={appId !== visibleAppId}
      className="absolute inset-0 z-raised flex bg-panel"
    >
      <DraftCreateView appId={appId} isVisible={appId === visibleAppId} />
    </div>
  ));
}
