import { useEffect, useState } from 'react';
import { desktopAPI } from '../desktop-api.ts';
import { useT } from '../store/ui/ui-store.ts';

type BridgeState = 'connecting' | 'connected' | 'failed' | 'missing';

/** Version of the program, and whether this page reaches it. */
export function BridgeStatus() {
  const t = useT();
  const bridge = useBridgeState();
  const text = {
    connecting: t.bridgeConnecting,
    connected: t.bridgeConnected,
    failed: t.bridgeFailed,
    missing: t.bridgeMissing,
  }[bridge];
  return (
    <p
      role="status"
      data-bridge={bridge}
      title={text}
      className="flex items-center gap-2 px-2.5 pt-2 text-xs text-muted"
    >
      <span className="bridge-dot" />
      <span className="sr-only">{text}</span>v{__APP_VERSION__}
    </p>
  );
}

function useBridgeState(): BridgeState {
  const [state, setState] = useState<BridgeState>(() =>
    desktopAPI()?.getRuntimeInstance ? 'connecting' : 'missing',
  );
  useEffect(() => {
    desktopAPI()
      ?.getRuntimeInstance?.()
      .then(
        () => setState('connected'),
        () => setState('failed'),
      );
  }, []);
  return state;
}
