// Scripts that carry the shell's theme and language into an app page.
import { callSource } from '@kivostrell/desktop-runtime';
import type { AppThemeData } from '../../../contracts/ipc/app-view.ts';
import { originalIdOf } from '../../app-home/trial-copies.ts';

type SetTheme = (mode: string, theme: AppThemeData) => void;

/** What a page may offer in order to be told. */
interface PageHooks {
  __kivostrellSetTheme?: SetTheme;
  KivoTheme?: { setTheme?: SetTheme };
  applyTheme?: SetTheme;
  KivoI18n?: { setLocale?(locale: string): void };
}

export function buildApplyThemeScript(appId: string, theme: AppThemeData, accent = ''): string {
  return callSource(applyThemeInPage, originalIdOf(appId), theme, accent);
}

export function buildApplyLocaleScript(locale: unknown): string {
  return callSource(applyLocaleInPage, locale === 'en' || locale === 'en-US' ? 'en' : 'zh');
}

/** Resolves once the page has got its first context, or could do without. */
export function untilInitialized(): Promise<unknown> {
  const { kivostrell } = window as { kivostrell?: { getContext?(): { manifest?: unknown } } };
  if (!kivostrell?.getContext || kivostrell.getContext().manifest) return Promise.resolve();
  return new Promise((resolve) => {
    addEventListener('kivostrell:init', resolve, { once: true });
    setTimeout(resolve, 3000);
  });
}

export function applyThemeInPage(appId: string, theme: AppThemeData, accent: string): void {
  const mode = theme.mode === 'light' ? 'light' : 'dark';
  const root = document.documentElement;
  // Apps that users create keep their own palette instead of following the shell's mode.
  if (!appId.startsWith('app.local.app-')) {
    root.classList.toggle('dark', mode === 'dark');
    root.classList.toggle('light', mode === 'light');
    root.setAttribute('data-kivo-theme', mode);
    // Text and fields without colours of their own have to suit a page that is always light.
    root.removeAttribute('data-kivo-always-light');
    // While the background still fades, it has the colour of the other theme.
    for (const one of document.body?.getAnimations() ?? [])
      if (one instanceof CSSTransition) one.finish();
    const background = document.body && getComputedStyle(document.body).backgroundColor;
    const parts = background?.match(/^rgb\((\d+), (\d+), (\d+)\)$/)?.slice(1) ?? [];
    const isAlwaysLight = parts.length > 0 && parts.every((part) => Number(part) > 190);
    root.toggleAttribute('data-kivo-always-light', mode === 'dark' && isAlwaysLight);
  } else if (accent) root.style.setProperty('--kivo-accent', accent);

  const hooks = window as PageHooks;
  const setters = [
    () => hooks.__kivostrellSetTheme?.(mode, theme),
    () => hooks.KivoTheme?.setTheme?.(mode, theme),
    () => appId === 'app.local.kivo-console' && hooks.applyTheme?.(mode, theme),
  ];
  for (const set of setters) {
    try {
      set();
    } catch {}
  }
  window.dispatchEvent(new CustomEvent('kivostrell:theme-request', { detail: theme }));
}

export function applyLocaleInPage(locale: string): void {
  try {
    (window as PageHooks).KivoI18n?.setLocale?.(locale);
  } catch {}
  window.dispatchEvent(new CustomEvent('kivostrell:locale-request', { detail: locale }));
}
