// The placeholder over which the main process lays the marketplace's view. The view outlives it,
// hidden, so that the page keeps its state between visits.
import { type CSSProperties, type RefObject, useEffect, useRef, useState } from 'react';
import type { ShellOverlays } from '../../../../contracts/ipc/app-view.ts';
import { marketplaceBackground } from '../../../../contracts/marketplace/web-bridge.ts';
import { messageOf } from '../../../../contracts/message-of.ts';
import { desktopAPI } from '../../../desktop-api.ts';
import { useT } from '../../../store/translate.ts';
import { type UIState, useUIStore } from '../../../store/ui/ui-store.ts';
import { useOverlaysAboveView } from '../../app-surface/use-overlays-above-view.ts';
import { MarketplaceWcvStatus } from './MarketplaceWcvStatus.tsx';

/** Layout animations move the placeholder without resizing it. */
const FOLLOWED_FRAMES = 45;
const SYNC_INTERVAL_MS = 500;

type Phase = { kind: 'absent' | 'loading' | 'shown' } | { kind: 'failed'; error: string };

interface MarketplaceWcvViewProps {
  onOpenApp?(appId: string): void;
  onClosed?(): void;
}

const isDarkIn = (state: UIState) => state.theme.isDark;
const setOverlays = (overlays: ShellOverlays) =>
  desktopAPI()?.marketplaceWcvSetOverlays?.(overlays);

export function MarketplaceWcvView({ onOpenApp, onClosed }: MarketplaceWcvViewProps) {
  const t = useT();
  const placeholder = useRef<HTMLDivElement>(null);
  const isDark = useUIStore(isDarkIn);
  const locale = useUIStore((state) => state.locale);
  const { phase, retry } = useView(placeholder);
  useEffect(() => (placeholder.current ? followBounds(placeholder.current) : undefined), []);
  useEffect(() => void desktopAPI()?.marketplaceWcvSendTheme?.(isDark), [isDark]);
  useEffect(() => void desktopAPI()?.marketplaceWcvSendLocale?.(locale), [locale]);
  useEffect(() => desktopAPI()?.onMarketplaceWcvClosed?.(() => onClosed?.()), [onClosed]);
  useEffect(
    () => desktopAPI()?.onMarketplaceWcvOpenApp?.(({ appId }) => onOpenApp?.(appId)),
    [onOpenApp],
  );
  useOverlaysAboveView(phase.kind === 'shown', setOverlays);
  return (
    <div
      ref={placeholder}
      data-view-slot=""
      style={{ '--view-background': marketplaceBackground(isDark) } as CSSProperties}
      className="relative flex min-h-0 min-w-0 flex-1 bg-(--view-background) in-data-see-through:bg-transparent"
    >
      {phase.kind === 'shown' && <h1 className="sr-only">{t('marketPage.name')}</h1>}
      {(phase.kind === 'loading' || phase.kind === 'failed') && (
        <MarketplaceWcvStatus
          error={phase.kind === 'failed' ? phase.error : null}
          onRetry={retry}
        />
      )}
    </div>
  );
}

/**
 * Only leaving hides the view. The main process remembers that across a load, so a late reply has
 * nothing to undo, and cannot hide the view of a newer visit.
 */
function useView(placeholder: RefObject<HTMLElement | null>) {
  const [phase, setPhase] = useState<Phase>({ kind: 'absent' });
  const [retries, setRetries] = useState(0);
  useEffect(() => {
    const api = desktopAPI();
    let isMounted = true;
    const show = (next: Phase) => isMounted && setPhase(next);
    const createOrReuse = async () => {
      if (retries > 0) await api?.marketplaceWcvDestroy?.();
      const existing = await api?.marketplaceWcvIsActive?.().catch(() => undefined);
      if (!isMounted || !placeholder.current) return;
      if (!existing?.active) show({ kind: 'loading' });
      const ui = useUIStore.getState();
      const reply = await api?.marketplaceWcvCreate?.({
        bounds: measureBounds(placeholder.current),
        isDark: isDarkIn(ui),
        locale: ui.locale,
      });
      if (!reply?.ok) throw new Error(reply?.error || 'Failed to create marketplace view');
      show({ kind: 'shown' });
    };
    createOrReuse().catch((error) => show({ kind: 'failed', error: messageOf(error) }));
    return () => {
      isMounted = false;
      void api?.marketplaceWcvSetVisible?.(false);
    };
  }, [placeholder, retries]);
  return { phase, retry: () => setRetries((count) => count + 1) };
}

function measureBounds(element: HTMLElement) {
  const { x, y, width, height } = element.getBoundingClientRect();
  const { round } = Math;
  return { x: round(x), y: round(y), width: round(width), height: round(height) };
}

/** Unchanged bounds are sent too: the main process scales them by the shell's current zoom. */
function followBounds(element: HTMLElement): () => void {
  const sync = () => {
    const bounds = measureBounds(element);
    if (bounds.width > 0 && bounds.height > 0) void desktopAPI()?.marketplaceWcvSetBounds?.(bounds);
  };
  const observer = new ResizeObserver(sync);
  observer.observe(element);
  const listening = new AbortController();
  for (const target of [window, visualViewport]) {
    for (const type of ['resize', 'scroll']) {
      target?.addEventListener(type, sync, { capture: true, signal: listening.signal });
    }
  }
  let frame = 0;
  const syncForAWhile = (framesLeft: number) => {
    sync();
    if (framesLeft > 1) frame = requestAnimationFrame(() => syncForAWhile(framesLeft - 1));
  };
  syncForAWhile(FOLLOWED_FRAMES);
  const timer = setInterval(sync, SYNC_INTERVAL_MS);
  return () => {
    observer.disconnect();
    listening.abort();
    cancelAnimationFrame(frame);
    clearInterval(timer);
  };
}
