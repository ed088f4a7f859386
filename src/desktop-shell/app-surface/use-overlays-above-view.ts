// An app's view is a native layer above the shell's page, so it would hide every overlay. While a
// view is shown, this reports the UI kit's open overlays to the main process, which raises the whole
// page for dialogs and menus, and cuts holes into the view for tooltips and toasts.
import { getOverlays, type Overlay, subscribeToOverlays } from '@kivostrell/ui';
import { useEffect } from 'react';
import type { ShellOverlays } from '../../../contracts/ipc/app-view.ts';
import { desktopAPI } from '../../desktop-api.ts';

const NO_OVERLAYS: ShellOverlays = { hasModal: false, holes: [] };

const reportToAppViews = (overlays: ShellOverlays) => desktopAPI()?.appViewSetOverlays?.(overlays);

export function useOverlaysAboveView(isViewShown: boolean, setOverlays = reportToAppViews): void {
  useEffect(() => {
    if (!isViewShown) return;
    let sent = JSON.stringify(NO_OVERLAYS);
    const send = (overlays: ShellOverlays) => {
      const text = JSON.stringify(overlays);
      if (text === sent) return;
      sent = text;
      // Lets the view show through the raised page; see styles.css. It stays set afterwards, because
      // the page is lowered a moment later and would hide the view until then.
      if (overlays.hasModal) document.body.toggleAttribute('data-see-through', true);
      document.body.toggleAttribute('data-above-view', overlays.hasModal);
      setOverlays(overlays);
    };
    // Deferred, so that a menu that gives way to a dialog does not lower the page in between.
    let isActive = true;
    const report = () => queueMicrotask(() => isActive && send(describe(getOverlays())));
    const unsubscribe = subscribeToOverlays(report);
    report();
    return () => {
      isActive = false;
      unsubscribe();
      send(NO_OVERLAYS);
      document.body.removeAttribute('data-see-through');
    };
  }, [isViewShown, setOverlays]);
}

function describe(overlays: readonly Overlay[]): ShellOverlays {
  const shown = overlays.filter(({ rect }) => rect.width > 0 && rect.height > 0);
  if (shown.some(({ capturesPointer }) => capturesPointer)) return { hasModal: true, holes: [] };
  const holes = shown.map(({ rect, element }) => {
    const radius = Number.parseFloat(getComputedStyle(element).borderTopLeftRadius) || 0;
    return { ...rect, cornerRadius: Math.min(radius, rect.width / 2, rect.height / 2) };
  });
  return { hasModal: false, holes };
}
