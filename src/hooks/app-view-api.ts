// The shell's typed access to app views. A missing bridge method gives a harmless answer; only
// `load` and `reload`, which must not fail silently, throw.
import type {
  AppAutoRecoverNotice,
  AppCrashNotice,
  AppSurfaceState,
  AppThemeData,
  AppViewBounds,
  AppViewCalls,
  AppViewScreenshotOptions,
  MainSurfaceIntent,
  MainSurfaceSelectOptions,
} from '../../contracts/ipc/app-view.ts';
import { desktopAPI } from '../desktop-api.ts';

export const appViewAPI = {
  async load(...args: Parameters<AppViewCalls['app-view:load']>): Promise<void> {
    const load = desktopAPI()?.appViewLoad;
    if (!load) throw new Error('appViewLoad unavailable');
    const reply = await load(...args);
    if (!reply?.ok) throw new Error(reply?.error || `app-view:load failed for ${args[0]}`);
  },

  async reload(appId: string): Promise<void> {
    const reload = desktopAPI()?.appViewReload;
    if (!reload) throw new Error('appViewReload unavailable');
    const reply = await reload(appId);
    if (!reply?.ok) throw new Error(reply?.error || `app-view:reload failed for ${appId}`);
  },

  /** False when the view no longer exists. */
  show: async (appId: string) => (await desktopAPI()?.appViewShow?.(appId))?.ok ?? false,
  hide: async () => void (await desktopAPI()?.appViewHide?.()),

  /** Names the app that may take the main slot, so that a slow load never covers a later choice. */
  async setMainSurfaceIntent(appId: string | null): Promise<MainSurfaceIntent> {
    const reply = await desktopAPI()
      ?.appViewSetMainSurfaceIntent?.(appId)
      .catch(() => undefined);
    if (!reply?.ok) return { appId: null, generation: 0 };
    const generation = typeof reply.generation === 'number' ? reply.generation : 0;
    return { appId: reply.appId ?? null, generation };
  },

  selectMainSurface: async (
    appId: string | null,
    bounds?: AppViewBounds,
    options?: MainSurfaceSelectOptions,
  ) => (await desktopAPI()?.appViewSelectMainSurface?.(appId, bounds, options))?.ok ?? false,

  getSurfaceState: async (appId: string) =>
    (await desktopAPI()?.appViewGetSurfaceState?.(appId)) ?? null,

  setBounds: async (appId: string, bounds: AppViewBounds) =>
    void (await desktopAPI()?.appViewSetBounds?.(appId, bounds)),
  setZoom: async (appId: string, factor: number) =>
    void (await desktopAPI()?.appViewSetZoom?.(appId, factor)),
  destroy: async (appId: string) => void (await desktopAPI()?.appViewDestroy?.(appId)),

  waitForPaint: async (appId: string, timeoutMs: number) =>
    (await desktopAPI()?.appViewWaitForPaint?.(appId, timeoutMs)) ?? {
      ok: false,
      status: 'appViewWaitForPaint unavailable',
    },

  screenshot: async (appId: string, options: AppViewScreenshotOptions) =>
    (await desktopAPI()?.appViewScreenshot?.(appId, options)) ?? null,

  sendTheme: async (appId: string, theme: AppThemeData) =>
    void (await desktopAPI()?.appViewSendTheme?.(appId, theme)),
  sendEvent: async (appId: string, event: string, data?: unknown) =>
    void (await desktopAPI()?.appViewSendEvent?.(appId, event, data)),

  eval: async (appId: string, script: string): Promise<unknown> =>
    (await desktopAPI()?.appViewEval?.(appId, script)) ?? null,

  openInNewWindow: async (appId: string) =>
    (await desktopAPI()?.appViewOpenInNewWindow?.(appId)) ?? { ok: false, error: 'NO_API' },
  closeFullscreenWindow: async (appId: string) =>
    (await desktopAPI()?.appViewCloseFullscreenWindow?.(appId)) ?? { ok: false },

  onCrashed: (listener: (notice: AppCrashNotice) => void) => desktopAPI()?.onAppCrashed?.(listener),
  onAutoRecover: (listener: (notice: AppAutoRecoverNotice) => void) =>
    desktopAPI()?.onAppAutoRecover?.(listener),
  onFullscreenClosed: (listener: (notice: { appId: string }) => void) =>
    desktopAPI()?.onAppFullscreenClosed?.(listener),
  onSurfaceStateChanged: (listener: (state: AppSurfaceState) => void) =>
    desktopAPI()?.onAppSurfaceStateChanged?.(listener),
};

/** Runs a cosmetic script in an app's page. A page that cannot be reached is left as it is. */
export function injectScript(appId: string, script: string): void {
  appViewAPI.eval(appId, script).catch(() => {});
}
