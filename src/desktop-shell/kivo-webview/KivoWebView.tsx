import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { AppThemeData } from '../../../contracts/ipc/app-view.ts';
import { resolveLocalizedString, toEngineLocale } from '../../../contracts/locales.ts';
import { getIosSemanticColors } from '../../../contracts/theme/colors.ts';
import { type DesktopTheme, THEME_ACCENT } from '../../../contracts/theme/shell/index.ts';
import { desktopAPI } from '../../desktop-api.ts';
import type { KivoAppManifest } from '../../store/apps/app-entry.ts';
import { APP_CONTENT_UPDATED_EVENT, onAppEvent } from '../../store/apps/app-events.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { useLayoutT } from '../layout-texts.ts';
import { type FrameLink, linkFrame } from './frame-link.ts';
import { preparePage } from './prepare-page.ts';
import { buildSandboxAttrs } from './sandbox.ts';

interface KivoWebViewProps {
  /** Empty for the page on disk. */
  html: string;
  manifest: KivoAppManifest;
  theme: DesktopTheme;
  /** A page of the shell covers the app, which lives on behind it. */
  isSuspended: boolean;
  /** The app's view is at work, and a frame beside it would overwrite the same data. */
  onViewNeeded(): void;
}

type PreparedPage = { address: string; loadId: string } | { error: unknown };

/** Shows an app in a sandboxed inline frame. Key it by the app's id. */
export function KivoWebView({ html, onViewNeeded, ...props }: KivoWebViewProps) {
  const { manifest } = props;
  const t = useLayoutT();
  const page = usePreparedPage(html, manifest, onViewNeeded);
  useEffect(() => () => desktopAPI()?.appFrame?.close?.(manifest.id), [manifest.id]);
  // The main process offers updates by itself only for apps that open in a view.
  useEffect(
    () => void desktopAPI()?.appUpdateCheckOnLaunch?.({ app_id: manifest.id }),
    [manifest.id],
  );
  if (!page) {
    return (
      <p role="status" className="m-auto text-muted">
        {t('layouts.loadingLibraries')}
      </p>
    );
  }
  if ('error' in page) throw page.error;
  return <AppFrame {...page} {...props} />;
}

/** Prepares the page again only when it, its libraries or the app's files have changed. */
function usePreparedPage(
  html: string,
  manifest: KivoAppManifest,
  onViewNeeded: () => void,
): PreparedPage | undefined {
  const [page, setPage] = useState<PreparedPage>();
  const [updateCount, setUpdateCount] = useState(0);
  const libraries = JSON.stringify([manifest.dependencies, manifest.shared_libs]);
  const needView = useEffectEvent(onViewNeeded);
  const prepare = useEffectEvent((signal: AbortSignal) => preparePage(html, manifest, signal));
  useEffect(
    () => onAppEvent(APP_CONTENT_UPDATED_EVENT, manifest.id, () => setUpdateCount((n) => n + 1)),
    [manifest.id],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are the reasons to load again
  useEffect(() => {
    const abort = new AbortController();
    const show = (next: PreparedPage) => abort.signal.aborted || setPage(next);
    prepare(abort.signal).then(
      (address) => {
        if (address !== null) show({ address, loadId: crypto.randomUUID() });
        else if (!abort.signal.aborted) needView();
      },
      (error) => show({ error }),
    );
    return () => abort.abort();
  }, [html, libraries, updateCount]);
  return page;
}

interface AppFrameProps extends Omit<KivoWebViewProps, 'html' | 'onViewNeeded'> {
  address: string;
  /** When it changes, the frame loads its page again. */
  loadId: string;
}

function AppFrame({ address, loadId, manifest, theme, isSuspended }: AppFrameProps) {
  const shownLoadId = useRef(loadId);
  const locale = useUIStore((state) => toEngineLocale(state.locale));
  const frame = useRef<HTMLIFrameElement>(null);
  const link = useRef<FrameLink>(undefined);
  const t = useLayoutT();
  const [isCrashed, setIsCrashed] = useState(false);
  const [isLoaded, setLoaded] = useState(false);
  const getAppearance = useEffectEvent(() => ({
    locale,
    theme: buildThemeTokens(theme, manifest.color),
  }));
  // A layout effect, so that the listener is there before the page can say hello.
  useLayoutEffect(() => {
    const onCrashed = () => setIsCrashed(true);
    if (frame.current) {
      link.current = linkFrame(frame.current, manifest.id, getAppearance, onCrashed);
    }
    return link.current?.close;
  }, [manifest.id]);
  useEffect(() => {
    if (shownLoadId.current === loadId) return;
    shownLoadId.current = loadId;
    link.current?.loadNewVersion();
  }, [loadId]);
  useEffect(() => link.current?.setSuspended(isSuspended), [isSuspended]);
  useEffect(() => {
    const isKeyboardFree = document.activeElement === document.body;
    if (isLoaded && !isSuspended && isKeyboardFree) frame.current?.focus();
  }, [isLoaded, isSuspended]);
  useEffect(() => {
    link.current?.push('kivo:theme', buildThemeTokens(theme, manifest.color));
  }, [theme, manifest.color]);
  if (isCrashed) throw new Error(t('layouts.appCrashed'));
  return (
    <iframe
      ref={frame}
      data-app-id={manifest.id}
      {...buildSandboxAttrs(manifest.capabilities)}
      src={address}
      onLoad={() => setLoaded(true)}
      title={`Kivo App: ${resolveLocalizedString(manifest.name, locale) || manifest.id}`}
      className="min-h-0 w-full flex-1"
    />
  );
}

function buildThemeTokens(theme: DesktopTheme, color: string | undefined): AppThemeData {
  const { bgPage, bgGrouped, bgElevated } = getIosSemanticColors(theme.isDark);
  const { txtPrimary, txtSecondary, txtTertiary, cardBg, cardBorder, divider } = theme;
  const { statusDone, statusError, statusRunning, statusWarn } = theme;
  return {
    mode: theme.isDark ? 'dark' : 'light',
    bgPage,
    bgBase: bgGrouped,
    bgRaised: bgElevated,
    txtPrimary,
    txtSecondary,
    txtTertiary,
    cardBg,
    cardBorder,
    divider,
    agent: color || THEME_ACCENT,
    accent: THEME_ACCENT,
    statusDone,
    statusError,
    statusRunning,
    statusWarn,
  };
}
