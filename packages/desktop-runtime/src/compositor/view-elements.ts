import type { NewView, Notice, StrayPress } from './commands.ts';

/** The `controlledframe` element, which embeds a page. */
export interface ViewElement extends HTMLElement {
  partition: string;
  src: string;
  pendingDialog?: unknown;
  setZoomMode(mode: string): Promise<void>;
  setZoom(factor: number): Promise<void>;
  setAudioMuted(isMuted: boolean): void;
  reload(): void;
}

/**
 * Creates the elements that embed pages, reports their events, and keeps the popups and permission
 * requests that the main process has yet to answer. Runs in the compositor.
 */
export function createViewElements(
  notify: (notice: Notice) => void,
  isWindowPage: (view: ViewElement) => boolean,
  moveFocus: (view: ViewElement) => void,
) {
  const permissions = new Map<number, { allow(): void; deny(): void }>();
  let lastPermission = 0;
  const popups = new Map<number, { attach(view: ViewElement): void; discard(): void }>();
  let lastPopup = 0;
  /** Requests that came after their view had been removed. To answer or collect one crashes the compositor. */
  const lateRequests = new Set<unknown>();

  function create({ id, partition, address, popupId }: NewView): ViewElement {
    const view = document.createElement('controlledframe') as ViewElement;
    view.className = 'view';
    view.partition = partition;
    // biome-ignore lint/suspicious/noExplicitAny: the element's events have no types anywhere
    const on = (type: string, listener: (event: any) => void) =>
      view.addEventListener(type, listener);
    on('newwindow', (event) => {
      event.preventDefault();
      popups.set(++lastPopup, event.window);
      const { targetUrl: url, windowOpenDisposition: features = '' } = event;
      notify({ type: 'popup', id, popupId: lastPopup, url, features });
    });
    on('close', () => notify({ type: 'close-requested', id }));
    on('permissionrequest', (event) => {
      event.preventDefault();
      if (!view.isConnected) return void lateRequests.add(event.request);
      const request = ++lastPermission;
      permissions.set(request, event.request);
      const url = event.request.url ?? event.request.origin ?? event.url ?? '';
      notify({ type: 'permission', id, request, permission: event.permission, url });
    });
    on('dialog', (event) => {
      // The main process answers over the debugger. A dialog is cancelled if its event is collected.
      event.preventDefault();
      if (!view.isConnected) return void lateRequests.add(event.dialog);
      view.pendingDialog = event.dialog;
    });
    on('audiostatechanged', ({ audible }) => notify({ type: 'audio', id, isAudible: audible }));
    on('consolemessage', (event) => {
      const { level, message, sourceId, line } = event.consoleMessage ?? event;
      notify({ type: 'console', id, level, text: message, source: sourceId, line });
    });
    on('loadabort', (event) => {
      const { isTopLevel, url, reason } = event;
      notify({ type: 'load-aborted', id, url, reason, isTopFrame: isTopLevel });
    });
    const startEvent = address === 'about:blank' ? 'loadstop' : 'loadstart';
    view.addEventListener(startEvent, () => notify({ type: 'started', id }), { once: true });
    on('loadcommit', () => {
      // A new window gives the keyboard focus to no page.
      if (isWindowPage(view) && document.activeElement === document.body) moveFocus(view);
    });
    // Until a new process has drawn its first frame, the browser would deliver the clicks on every
    // view below this one to the compositor.
    let noPaint: ReturnType<typeof setTimeout> | undefined;
    view.toggleAttribute('data-new', popupId === undefined && address !== 'about:blank');
    on('loadcommit', (event) => {
      if (!event.isTopLevel || isWindowPage(view)) return;
      clearTimeout(noPaint);
      view.toggleAttribute('data-unpainted', true);
    });
    for (const type of ['contentload', 'loadstop', 'exit']) {
      // An empty page never reports a paint.
      on(type, () => {
        clearTimeout(noPaint);
        noPaint = setTimeout(() => notePaint(view), 200);
      });
    }
    // The browser learns only with the next frame that it must ignore the new view: until then, clicks
    // on this one may still come here.
    const passOn = (type: StrayPress['type']) => (event: MouseEvent) => {
      const { offsetX: x, offsetY: y, detail: clickCount } = event;
      const button = (['left', 'middle', 'right'] as const)[event.button];
      if (button) notify({ type: 'stray-press', id, press: { type, x, y, button, clickCount } });
    };
    on('mousedown', passOn('mousePressed'));
    on('mouseup', passOn('mouseReleased'));
    on('exit', (event) => notify({ type: 'gone', id, reason: event.reason }));
    // Otherwise all views of a site share one zoom level, which is also persisted.
    view.setZoomMode('per-view');
    if (popupId === undefined) view.src = address;
    return view;
  }

  function notePaint(view: ViewElement): void {
    view.removeAttribute('data-unpainted');
    view.removeAttribute('data-new');
  }

  function takePopup(popupId: number) {
    const popup = popups.get(popupId);
    popups.delete(popupId);
    return popup;
  }

  function attachPopup(popupId: number, view: ViewElement): void {
    takePopup(popupId)?.attach(view);
  }

  function discardPopup(popupId: number): void {
    takePopup(popupId)?.discard();
  }

  function answerPermission(id: number, isAllowed: boolean): void {
    const request = permissions.get(id);
    permissions.delete(id);
    if (isAllowed) request?.allow();
    else request?.deny();
  }

  return { create, notePaint, attachPopup, discardPopup, answerPermission };
}
