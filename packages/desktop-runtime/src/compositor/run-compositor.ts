import type { Rectangle, Theme } from '../interface.ts';
import type { Command, Notice, Placement } from './commands.ts';
import type { FolderListing, showFileDialog } from './file-dialog.ts';
import type { createMenus } from './menus.ts';
import type { showMessageBox } from './message-box.ts';
import type { Texts } from './texts.ts';
import type { watchKeys } from './watch-keys.ts';

/** The element that embeds a page of its own process. */
interface ViewElement extends HTMLElement {
  partition: string;
  src: string;
  setZoomMode(mode: string): Promise<void>;
  setZoom(factor: number): Promise<void>;
  setAudioMuted(isMuted: boolean): void;
  reload(): void;
}

export interface CompositorParts {
  createMenus: typeof createMenus;
  showFileDialog: typeof showFileDialog;
  showMessageBox: typeof showMessageBox;
  watchKeys: typeof watchKeys;
}

/**
 * Runs inside the page that draws a window. Its text is sent there, so it may use nothing from
 * outside of itself.
 */
export function runCompositor(bindingName: string, parts: CompositorParts): void {
  let texts: Texts;
  const views = new Map<number, ViewElement>();
  const permissions = new Map<number, { allow(): void; deny(): void }>();
  let lastPermission = 0;
  const find = (selector: string) => document.querySelector(selector) as HTMLElement;
  const stage = find('#stage');
  const root = document.documentElement;

  const notify = (notice: Notice) => {
    const scope = window as unknown as Record<string, (text: string) => void>;
    scope[bindingName]?.(JSON.stringify(notice));
  };
  const menus = parts.createMenus(find('#menu-bar'), (request, item) => {
    const [focusedView] = [...views].find(([, view]) => view === document.activeElement) ?? [];
    notify({ type: 'menu', request, item, focusedView });
  });
  const setAccelerators = parts.watchKeys(
    (input) => notify({ type: 'key', input }),
    (accelerator) => {
      // A question comes before everything else.
      if (!document.querySelector('dialog[open]')) notify({ type: 'accelerator', accelerator });
    },
  );
  // The browser's own menu would offer to look at the source of the window.
  addEventListener('contextmenu', (event) => event.preventDefault());

  function place(view: ViewElement, { bounds, isVisible, layer, background }: Placement): void {
    const { style } = view;
    if (bounds === 'all') {
      style.inset = '0';
      style.width = style.height = '100%';
    } else if (bounds) {
      moveTo(view, bounds);
    }
    if (isVisible !== undefined) style.visibility = isVisible ? 'visible' : 'hidden';
    if (layer !== undefined) style.zIndex = String(layer);
    if (background !== undefined) style.background = background;
  }

  function moveTo({ style }: HTMLElement, { x, y, width, height }: Rectangle): void {
    style.left = `${x}px`;
    style.top = `${y}px`;
    style.width = `${width}px`;
    style.height = `${height}px`;
  }

  function addView(id: number, partition: string, address: string): ViewElement {
    const view = document.createElement('controlledframe') as ViewElement;
    view.className = 'view';
    view.partition = partition;
    // biome-ignore lint/suspicious/noExplicitAny: the element's events have no types anywhere
    const on = (type: string, listener: (event: any) => void) =>
      view.addEventListener(type, listener);
    on('newwindow', (event) => {
      event.preventDefault();
      notify({
        type: 'popup',
        id,
        url: event.targetUrl,
        features: event.windowOpenDisposition ?? '',
      });
      event.window.discard();
    });
    on('permissionrequest', (event) => {
      event.preventDefault();
      const request = ++lastPermission;
      permissions.set(request, event.request);
      const url = event.request.url ?? event.url ?? '';
      notify({ type: 'permission', id, request, permission: event.permission, url });
    });
    on('dialog', async (event) => {
      event.preventDefault();
      const isPrompt = event.messageType === 'prompt';
      const { button, text } = await parts.showMessageBox({
        message: event.messageText,
        buttons: event.messageType === 'alert' ? [texts.ok] : [texts.cancel, texts.ok],
        defaultButton: event.messageType === 'alert' ? 0 : 1,
        cancelButton: 0,
        input: isPrompt ? (event.defaultPromptText ?? '') : undefined,
      });
      if (button === 0 && event.messageType !== 'alert') event.dialog.cancel();
      else event.dialog.ok(text);
    });
    on('consolemessage', (event) => {
      const { level, message, sourceId, line } = event.consoleMessage ?? event;
      notify({ type: 'console', id, level, text: message, source: sourceId, line });
    });
    on('loadabort', (event) => {
      const { isTopLevel, url, reason } = event;
      if (isTopLevel) notify({ type: 'load-aborted', id, url, reason });
    });
    on('unresponsive', () => notify({ type: 'unresponsive', id }));
    on('responsive', () => notify({ type: 'responsive', id }));
    on('exit', (event) => notify({ type: 'gone', id, reason: event.reason }));
    // Else all views of one site would share it, and keep it for the next start.
    view.setZoomMode('per-view');
    view.src = address;
    views.set(id, view);
    return view;
  }

  function setTheme(theme: Required<Theme>): void {
    const { mode, ...colours } = theme;
    root.dataset.mode = mode;
    for (const [name, colour] of Object.entries(colours))
      root.style.setProperty(`--${name}`, colour);
    // The system draws its own buttons to match.
    find('meta[name=theme-color]').setAttribute('content', theme.surface);
  }

  function setDragAreas(areas: readonly Rectangle[]): void {
    for (const old of stage.querySelectorAll('.drag-area')) old.remove();
    for (const area of areas) {
      const made = document.createElement('div');
      made.className = 'drag-area';
      moveTo(made, area);
      stage.append(made);
    }
  }

  let showFolder: ((listing: FolderListing) => void) | undefined;
  const readFolder = (path: string) => {
    notify({ type: 'read-folder', path });
    return new Promise<FolderListing>((resolve) => {
      showFolder = resolve;
    });
  };

  function run(command: Command): unknown {
    switch (command.do) {
      case 'add-view': {
        const view = addView(command.id, command.partition, command.address);
        place(view, command.place);
        return stage.append(view);
      }
      case 'answer-permission': {
        const request = permissions.get(command.request);
        permissions.delete(command.request);
        return command.isAllowed ? request?.allow() : request?.deny();
      }
      case 'title':
        document.title = find('#title').textContent = command.text;
        root.classList.toggle('has-strip', command.hasStrip);
        return;
      case 'theme':
        return setTheme(command.theme);
      case 'texts':
        texts = command.texts;
        return;
      case 'menu-bar':
        setAccelerators(command.accelerators);
        return menus.setBar(command.menus);
      case 'open-menu-bar':
        return menus.openBar(command.index);
      case 'open-menu': {
        const { left, top } = stage.getBoundingClientRect();
        return menus.open(command.request, command.items, command.x + left, command.y + top);
      }
      case 'message-box': {
        const { request, options } = command;
        return parts
          .showMessageBox({ buttons: [texts.ok], ...options })
          .then(({ button, isChecked }) => {
            notify({ type: 'message-box', request, button, isChecked });
          });
      }
      case 'file-dialog': {
        const { request, options } = command;
        return parts
          .showFileDialog(options, texts, readFolder, parts.showMessageBox)
          .then((paths) => notify({ type: 'file-dialog', request, paths }));
      }
      case 'notify': {
        const { request, title, body } = command;
        const made = new Notification(title, { body, icon: '/icon.png' });
        const answer = (isClicked: boolean) => notify({ type: 'notification', request, isClicked });
        made.onclick = () => answer(true);
        made.onclose = made.onerror = () => answer(false);
        return;
      }
      case 'show-folder':
        return showFolder?.(command.listing);
      case 'drag-areas':
        return setDragAreas(command.areas);
    }
    const view = views.get(command.id);
    if (!view) return;
    switch (command.do) {
      case 'place-view':
        return place(view, command.place);
      case 'remove-view':
        views.delete(command.id);
        return view.remove();
      case 'focus-view':
        return view.focus();
      case 'reload':
        return view.reload();
      case 'zoom':
        return view.setZoom(command.factor);
      case 'mute':
        return view.setAudioMuted(command.isMuted);
    }
  }

  // The system's buttons lie over the page only where it has no title bar of its own.
  const isUnframed = matchMedia('(display-mode: unframed)').matches;
  root.classList.toggle('unframed', isUnframed);
  const reportSize = () => {
    const { clientWidth: width, clientHeight: height } = stage;
    const hasStrip = root.classList.contains('has-strip');
    const buttons = { x: width - 100, y: 0, width: 100, height: 28 };
    notify({
      type: 'resized',
      width,
      height,
      buttons: isUnframed && !hasStrip ? buttons : undefined,
    });
  };
  const reportFocus = () => notify({ type: 'focus', isFocused: document.hasFocus() });
  // Neither moving nor minimising the window tells of itself to the page.
  document.addEventListener('visibilitychange', reportSize);
  let corner = '';
  setInterval(() => {
    const now = `${screenX} ${screenY}`;
    if (corner && now !== corner) reportSize();
    corner = now;
  }, 1000);
  addEventListener('focus', reportFocus);
  addEventListener('blur', reportFocus);

  const darkMode = matchMedia('(prefers-color-scheme: dark)');
  const reportTheme = () =>
    notify({ type: 'system-theme', mode: darkMode.matches ? 'dark' : 'light' });
  darkMode.addEventListener('change', reportTheme);
  // The main process decides whether the window may close.
  addEventListener('beforeunload', (event) => event.preventDefault());

  const scope = window as unknown as Record<string, unknown>;
  scope.run = run;
  const first: Command[] = JSON.parse(
    find('meta[name=first-commands]').getAttribute('content') as string,
  );
  for (const command of first.concat((scope.early as Command[]) ?? [])) run(command);
  new ResizeObserver(reportSize).observe(stage);
  reportFocus();
  reportTheme();
}
