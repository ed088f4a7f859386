import type { TellNotice } from './bridge-script.ts';

/** Tells the main process of keys, context menus and titles. Its text is sent to the page. */
export function watchPage(notice: TellNotice): void {
  const tellKey = (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    notice('key', {
      type: event.type === 'keydown' ? 'keyDown' : 'keyUp',
      key: event.key,
      code: event.code,
      meta: event.metaKey,
      alt: event.altKey,
      control: event.ctrlKey,
      shift: event.shiftKey,
    });
  };
  addEventListener('keydown', tellKey, true);
  addEventListener('keyup', tellKey, true);
  addEventListener('pagehide', () => notice('gone', undefined));

  if (window !== top) return;
  let title: string | undefined;
  const tellTitle = () => {
    if (document.title === title) return;
    title = document.title;
    notice('title', title);
  };
  addEventListener('DOMContentLoaded', () => {
    tellTitle();
    const watched = document.head ?? document.documentElement;
    new MutationObserver(tellTitle).observe(watched, {
      subtree: true,
      childList: true,
      characterData: true,
    });
  });
}
