import { useEffect, useState } from 'react';
import { desktopAPI } from '../desktop-api.ts';
import { useT, useUIStore } from '../store/ui/ui-store.ts';
import { Logo } from './Logo.tsx';

type BridgeState = 'connecting' | 'connected' | 'failed' | 'missing';

export function WelcomePage() {
  const t = useT();
  const bridge = useBridgeState();
  const text = {
    connecting: t.bridgeConnecting,
    connected: t.bridgeConnected,
    failed: t.bridgeFailed,
    missing: t.bridgeMissing,
  }[bridge];
  return (
    <main className="relative flex h-full flex-col items-center justify-center gap-8 bg-panel">
      <ThemeButton />
      <Logo className="size-20" />
      <div className="text-center">
        <h1 className="text-2xl font-semibold tracking-tight text-primary">KivoStrell</h1>
        <p className="mt-2 text-muted">{t.welcomeTagline}</p>
      </div>
      <p
        role="status"
        data-bridge={bridge}
        className="flex items-center gap-2.5 rounded-full border border-line bg-card px-4 py-2 text-[13px] text-muted shadow-card"
      >
        <span className="bridge-dot" />
        {text}
      </p>
      <p className="absolute bottom-6 text-xs text-faint">v{__APP_VERSION__}</p>
    </main>
  );
}

function ThemeButton() {
  const t = useT();
  const mode = useUIStore((state) => state.themeMode);
  const next = mode === 'dark' ? 'light' : 'dark';
  const label = next === 'dark' ? t.useDarkTheme : t.useLightTheme;
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      onClick={() => useUIStore.getState().setTheme(next)}
      className="absolute top-5 right-5 grid size-9 cursor-pointer place-items-center rounded-full text-muted hover:bg-(--kivo-interactive-hover)"
    >
      <svg viewBox="0 0 20 20" className="size-4.5" fill="currentColor" aria-hidden="true">
        <path d="M10 2a8 8 0 1 0 0 16 8 8 0 0 0 0-16Zm0 1.6v12.8a6.4 6.4 0 0 1 0-12.8Z" />
      </svg>
    </button>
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
