import type { afterPage } from '../compositor/after-page.ts';
import type { watchKeys } from '../compositor/watch-keys.ts';
import type { Notify } from './bridge-script.ts';

/**
 * Reports keys, clicks, focus, context menus, title and language to the main process. Runs in the page.
 * Returns a setter for the key rules.
 */
export function watchPage(
  notice: Notify,
  keys: typeof watchKeys,
  after: typeof afterPage,
  /** An app, in which the user types, and not a page of the program itself. */
  isApp: boolean,
): ReturnType<typeof watchKeys> {
  const setKeyRules = keys(
    (input) => notice('key', input),
    (id) => notice('accelerator', id),
    after,
    (returned) => notice('returned-keys', returned),
  );
  for (const type of ['focus', 'blur']) {
    addEventListener(type, () => notice('focus', document.hasFocus()));
  }
  addEventListener('pagehide', () => notice('gone', undefined));
  const reportPrint = ({ isTrusted }: Event) => isTrusted && notice('print', undefined);
  addEventListener('beforeprint', reportPrint, true);
  // The browser has no page for an address like "tel:…", and would show an error in place of this one.
  navigation?.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    // The user goes on typing in the next document, for which the window keeps the keys.
    if (isApp && window === top && event.navigationType === 'reload' && event.cancelable) {
      event.preventDefault();
      setKeyRules('return-keys');
      return notice('reload', undefined);
    }
    if (/^(?:https?|about|blob|data|file|javascript):/.test(url) || !event.cancelable) return;
    event.preventDefault();
    notice('program-link', url);
  });
  const reportPointer = (event: Event) => event.isTrusted && notice('pointer-down', undefined);
  addEventListener('pointerdown', reportPointer, { capture: true, passive: true });
  // Enter and Space click a button. A menu item is no button, so its page does that itself.
  let press: KeyboardEvent | undefined;
  const notePress = (event: KeyboardEvent) => {
    if (event.isTrusted && (event.key === 'Enter' || event.key === ' ')) press = event;
  };
  addEventListener('keydown', notePress, { capture: true, passive: true });
  // After a click into a text, the user types.
  const fields =
    'textarea, select, input:not([type=button], [type=submit], [type=file], [type=checkbox])';
  const reportAct = (event: MouseEvent) => {
    const target = event.composedPath()[0] as HTMLElement;
    const isText = target.isContentEditable || target.matches?.(fields);
    const isByKey = press?.eventPhase !== Event.NONE && press?.target === event.target;
    if (event.isTrusted || isByKey) notice(isText ? 'pointer-down' : 'act', undefined);
  };
  addEventListener('click', reportAct, { capture: true, passive: true });
  // Whoever stops in the middle of a text goes on in it. One that is sent leaves its field by then.
  let pause: ReturnType<typeof setTimeout> | undefined;
  const awaitPause = () => {
    clearTimeout(pause);
    pause = setTimeout(() => notice('text', document.hasFocus() && isInText()), 3000);
  };
  for (const type of ['keydown', 'focus', 'blur'])
    addEventListener(type, awaitPause, { capture: true, passive: true });
  // The page may show its own menu.
  const ask = (event: MouseEvent) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    notice('context-menu', describe(event));
  };
  addEventListener('contextmenu', (event) => after(event, ask), true);
  if (window === top) {
    watchTitle();
    watchLanguage();
  } else keepFocus();
  return setKeyRules;

  function isInText(): boolean {
    let element = document.activeElement as HTMLInputElement | null;
    while (element?.shadowRoot) element = element.shadowRoot.activeElement as HTMLInputElement;
    if (element?.matches(fields)) return element.value.trim() !== '';
    return element?.isContentEditable === true && element.textContent.trim() !== '';
  }

  function describe(event: MouseEvent) {
    const target = event.composedPath()[0] as Element;
    const field = target.closest?.('input, textarea') as HTMLInputElement | null;
    const isEditable = field
      ? !field.readOnly && !field.disabled
      : (target as HTMLElement).isContentEditable === true;
    const selectedText = field
      ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
      : String(getSelection() ?? '');
    const hasSelection = selectedText !== '';
    const { x, y } = placeInPage(event);
    return {
      x,
      y,
      selectedText,
      linkUrl: (target.closest?.('a[href]') as HTMLAnchorElement | null)?.href,
      imageUrl: (target.closest?.('img') as HTMLImageElement | null)?.src,
      isEditable,
      can: {
        cut: isEditable && hasSelection,
        copy: hasSelection,
        paste: isEditable,
        selectAll: true,
      },
    };
  }

  /** A cross-origin frame cannot see its offset, so its own coordinates are used. */
  function placeInPage({ clientX: x, clientY: y }: MouseEvent): { x: number; y: number } {
    for (
      let frame = window.frameElement;
      frame;
      frame = frame.ownerDocument.defaultView?.frameElement ?? null
    ) {
      const { left, top } = frame.getBoundingClientRect();
      x += left;
      y += top;
    }
    return { x, y };
  }

  /** A frame forgets its focused field once the user is elsewhere in the page. */
  function keepFocus(): void {
    let lastField: HTMLElement | undefined;
    addEventListener('focusin', ({ target }) => {
      lastField = target as HTMLElement;
    });
    addEventListener('message', ({ data, source }) => {
      if (data === 'kivostrell:return-focus' && source === parent) lastField?.focus();
    });
  }

  /** A window that a page has opened may have loaded before this script. */
  function onceParsed(run: () => void): void {
    if (document.readyState === 'loading') addEventListener('DOMContentLoaded', run);
    else run();
  }

  function watchLanguage(): void {
    onceParsed(() => {
      const root = document.documentElement;
      const reportLanguage = () => notice('language', root.lang);
      new MutationObserver(reportLanguage).observe(root, { attributeFilter: ['lang'] });
      reportLanguage();
    });
  }

  function watchTitle(): void {
    let title: string | undefined;
    const reportTitle = () => {
      if (document.title === title) return;
      title = document.title;
      notice('title', title);
    };
    onceParsed(() => {
      reportTitle();
      const watched = document.head ?? document.documentElement;
      new MutationObserver(reportTitle).observe(watched, {
        subtree: true,
        childList: true,
        characterData: true,
      });
    });
  }
}
