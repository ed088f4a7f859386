import type { Params, ProtocolSession } from './browser/protocol.ts';
import { capturePage } from './capture.ts';
import type { Notice, Placement } from './compositor/commands.ts';
import type { Compositor } from './compositor/compositor.ts';
import { textsFor } from './compositor/texts.ts';
import { fitToScreens } from './fit-to-screens.ts';
import type {
  CaptureOptions,
  DesktopWindow,
  MenuItem,
  Rectangle,
  WindowEvents,
  WindowOptions,
} from './interface.ts';
import { Listeners } from './listeners.ts';
import type { DesktopPage } from './page.ts';
import type { ApplicationMenu } from './surfaces/application-menu.ts';
import { readFolder } from './surfaces/read-folder.ts';
import type { DesktopView } from './view.ts';

/** Above all views, below the compositor's drag areas and menus. */
const TOP_LAYER = 999;

export class Window extends Listeners<WindowEvents> implements DesktopWindow {
  readonly id: number;
  readonly page: DesktopPage;
  readonly compositor: Compositor;
  views: DesktopView[] = [];
  bounds: Rectangle;
  contentSize = { width: 0, height: 0 };
  buttonArea: Rectangle | undefined;
  isDestroyed = false;
  isFocused = false;
  /** When one of its pages last got the keyboard, or was to get it. */
  activeAt = 0;
  isMaximized = false;
  isMinimized = false;
  /** Created hidden and not shown yet. */
  awaitsFirstShow: boolean;
  /** Awaited while the window's pages are still alive, once closing is certain. */
  beforeDestroy: () => Promise<unknown> = async () => {};
  #browser: ProtocolSession | undefined;
  #background: string | undefined;
  #isPageOnTop = false;
  #menu: ApplicationMenu;
  #title: string;
  #hasTitleStrip: boolean;
  #pointer = { x: 0, y: 0 };
  #isClosing = false;
  #ignoresFocus = false;
  /** Its compositor goes on saying that it has the focus until a page gets it. */
  #hasGivenUpFocus = false;
  #focusHolders = new Set<object>();
  #focusTimer: NodeJS.Timeout | undefined;
  #windowId = Promise.withResolvers<number>();
  #dragAreas: readonly Rectangle[] = [];
  #minSize: { width: number; height: number };
  #hasScreens = false;
  #sizeTimer: NodeJS.Timeout | undefined;

  constructor(
    compositor: Compositor,
    page: DesktopPage,
    menu: ApplicationMenu,
    options: WindowOptions,
  ) {
    super();
    this.#menu = menu;
    this.#title = options.title ?? '';
    this.#hasTitleStrip = options.hasTitleStrip ?? false;
    this.#minSize = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 };
    this.isMaximized = options.isMaximized ?? false;
    this.awaitsFirstShow = options.isHidden ?? false;
    this.#listenTo(page, () => ({ x: 0, y: 0 }));
    this.id = compositor.windowId;
    this.compositor = compositor;
    this.page = page;
    this.#background = options.page?.background;
    // Deferred, so that the caller can set the first URL before the element exists.
    queueMicrotask(() => page.begin(compositor, () => this.#pagePlacement()));
    const firstOutcome = (['dom-ready', 'load-failed', 'crashed'] as const).map((event) =>
      page.on(event, () => {
        for (const remove of firstOutcome) remove();
        this.emit('ready-to-show', undefined);
      }),
    );
    page.onLanguage = (language) => {
      this.#setLanguage(language);
      this.emit('language-changed', language);
    };
    this.bounds = { x: 0, y: 0, width: 1280, height: 800, ...options.bounds };
    this.#windowId.promise.catch(() => {});
    this.#decorate();
    compositor.on('notice', (notice) => this.#handleNotice(notice));
    compositor.on('renewed', () => {
      this.#isClosing = false;
      this.#decorate();
    });
    compositor.mayClose = async () => {
      // A listener may cancel this and quit, which closes the window too.
      if (!this.#isClosing && !this.ask('close')) this.#isClosing = true;
      if (this.#isClosing) await this.beforeDestroy();
      return this.#isClosing;
    };
    compositor.on('closed', () => this.#end());
  }

  /** Sends the state that a new or reloaded compositor needs. */
  #decorate(): void {
    this.setTitle(this.#title);
    this.#setLanguage('');
    this.setDragAreas(this.#dragAreas);
  }

  #handleNotice(notice: Notice): void {
    if (notice.type === 'resized') {
      this.contentSize = { width: notice.width, height: notice.height };
      this.buttonArea = notice.buttons;
      this.#readBounds();
    } else if (notice.type === 'focus') {
      if (!notice.isFocused) this.#hasGivenUpFocus = false;
      if (!this.#ignoresFocus && !this.#hasGivenUpFocus) this.#focusMoved(this, notice.isFocused);
    } else if (notice.type === 'read-folder') {
      const { reading, path, base } = notice;
      readFolder(path, base).then((listing) =>
        this.compositor.run({ do: 'show-folder', reading, listing }),
      );
    } else if (notice.type === 'key') {
      this.page.emit('key', notice.input);
    } else if (notice.type === 'accelerator') {
      this.#menu.choose(notice.accelerator, this);
    } else if (notice.type === 'menu' && notice.request === 0) {
      this.#menu.choose(notice.item, this, notice.focusedView);
    }
  }

  #end(): void {
    // The window died with the browser: notify listeners, although they cannot cancel.
    if (!this.#isClosing) this.ask('close');
    this.isDestroyed = true;
    this.#windowId.reject(new Error('WINDOW_CLOSED: the window is gone'));
    clearTimeout(this.#sizeTimer);
    for (const view of this.views) view.page.forget();
    this.page.forget();
    this.emit('closed', undefined);
  }

  /** Called when the window is on the screen. */
  async opened(browser: ProtocolSession, targetId: string, hasScreens: boolean): Promise<void> {
    this.#browser = browser;
    const mustMaximize = this.isMaximized && !this.awaitsFirstShow;
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
    this.#hasScreens = hasScreens;
    await this.#fitToScreens();
    this.#windowId.resolve(windowId);
    if (mustMaximize) await this.maximize();
  }

  /** Whether the window is closing or already destroyed. */
  get isClosing(): boolean {
    return this.#isClosing || this.isDestroyed;
  }

  addView(view: DesktopView): void {
    // Detach without placing: hiding the view in between would take its keyboard focus.
    if (view.window) view.window.#detach(view);
    view.window = this;
    this.views.push(view);
    view.moveTo(this.compositor);
    this.#listenTo(view.page, () => view.bounds);
    this.#placeAll();
  }

  removeView(view: DesktopView): void {
    if (view.window !== this) return;
    this.#detach(view);
    view.updatePlacement();
  }

  #detach(view: DesktopView): void {
    this.views = this.views.filter((other) => other !== view);
    view.window = undefined;
    this.#placeAll();
  }

  setPageOnTop(isOnTop: boolean): void {
    this.#isPageOnTop = isOnTop;
    this.compositor.run({ do: 'place-view', id: this.page.id, placement: this.#pagePlacement() });
  }

  #pagePlacement(): Placement {
    if (this.#isPageOnTop) return { bounds: 'all', state: 'shown', layer: TOP_LAYER };
    return { bounds: 'all', state: 'shown', layer: 0, background: this.#background };
  }

  shows(page: DesktopPage): boolean {
    return this.page === page || this.views.some((view) => view.page === page);
  }

  #listenTo(page: DesktopPage, corner: () => { x: number; y: number }): void {
    page.onPointer = (x, y) => {
      this.#pointer = { x: corner().x + x, y: corner().y + y };
    };
    page.onFocus = (frame, isFocused) => {
      this.#focusMoved(frame, isFocused);
      frame.onGone(() => this.#focusMoved(frame, false));
    };
  }

  /** Debounced: while the focus moves between two pages of the window, neither has it. */
  #focusMoved(holder: object, isFocused: boolean): void {
    if (isFocused) {
      this.activeAt = performance.now();
      this.#focusHolders.add(holder);
    } else {
      this.#focusHolders.delete(holder);
    }
    clearTimeout(this.#focusTimer);
    this.#focusTimer = setTimeout(() => {
      const hasFocus = this.#focusHolders.size > 0;
      if (hasFocus === this.isFocused || this.isDestroyed) return;
      this.isFocused = hasFocus;
      this.emit(hasFocus ? 'focus' : 'blur', undefined);
    }, 30);
  }

  #placeAll(): void {
    for (const view of this.views) view.updatePlacement();
  }

  setTitle(title: string): void {
    this.#title = title;
    this.compositor.run({ do: 'title', text: title, hasStrip: this.#hasTitleStrip });
  }

  /** The runtime's dialogs follow the language of the window's page. */
  #setLanguage(language: string): void {
    this.compositor.run({ do: 'texts', texts: textsFor(language) });
  }

  async setBounds(bounds: Partial<Rectangle>): Promise<void> {
    const { x, y, width, height } = bounds;
    await this.#setWindow({ left: x, top: y, width, height });
    this.bounds = { ...this.bounds, ...bounds };
  }

  async show(): Promise<void> {
    const isFirst = this.awaitsFirstShow;
    const mustMaximize = this.awaitsFirstShow && this.isMaximized;
    const mustRestore = this.awaitsFirstShow || this.isMinimized;
    this.awaitsFirstShow = false;
    if (mustRestore) await this.restore();
    // The browser maximises only from the normal state.
    if (mustMaximize) await this.maximize();
    await this.compositor.command('Page.bringToFront');
    // On a busy machine, a window that was still being minimised has kept its old size.
    if (isFirst && !mustMaximize) void this.#readBounds().then(() => this.#fitToScreens());
  }
  async hide(): Promise<void> {
    await this.minimize();
  }
  async focus(): Promise<void> {
    this.activeAt = performance.now();
    await this.compositor.command('Page.bringToFront');
    this.page.focus();
  }
  giveUpFocus(): void {
    this.#hasGivenUpFocus = true;
    this.activeAt = 0;
    this.compositor.run({ do: 'give-up-focus' });
  }
  async minimize(): Promise<void> {
    await this.#setWindow({ windowState: 'minimized' });
  }
  async maximize(): Promise<void> {
    await this.#setWindow({ windowState: 'maximized' });
  }
  async restore(): Promise<void> {
    await this.#setWindow({ windowState: 'normal' });
  }

  async close(): Promise<void> {
    if (!this.isClosing) {
      this.#isClosing = true;
      if (this.ask('close')) {
        this.#isClosing = false;
        return;
      }
    }
    await this.destroy();
  }

  async destroy(): Promise<void> {
    if (this.isDestroyed) return;
    this.#isClosing = true;
    const closed = new Promise<void>((resolve) => this.once('closed', () => resolve()));
    // A window that is still opening closes as soon as it exists.
    this.#windowId.promise
      .then(() => this.beforeDestroy())
      .then(() => this.#browser?.send('Target.closeTarget', { targetId: this.compositor.targetId }))
      .catch(() => {});
    await closed;
  }

  /** Suppresses the focus events that focus emulation causes. */
  async runFocused<T>(expression: string): Promise<T> {
    this.#ignoresFocus = true;
    try {
      return await this.compositor.runFocused<T>(expression);
    } finally {
      setTimeout(() => {
        this.#ignoresFocus = false;
      }, 50);
    }
  }

  capture(options?: CaptureOptions): Promise<Uint8Array> {
    return capturePage((method, params) => this.compositor.command(method, params), options);
  }

  setDragAreas(areas: readonly Rectangle[]): void {
    this.#dragAreas = areas;
    this.compositor.run({ do: 'drag-areas', areas });
  }

  async popUpMenu(items: readonly MenuItem[], at = this.#pointer): Promise<void> {
    const model = this.#menu.read(items);
    const answer = await this.compositor.askUser<'menu'>((request) => ({
      do: 'open-menu',
      request,
      items: model.items,
      ...at,
    }));
    const chosen = model.find(answer?.item);
    if (chosen) this.#menu.use(chosen, this, answer?.focusedView);
  }

  async #setWindow(bounds: Params): Promise<void> {
    const windowId = await this.#windowId.promise;
    await this.#browser?.send('Browser.setWindowBounds', { windowId, bounds });
  }

  /** The bounds may be those of an earlier run, with other monitors. */
  async #fitToScreens(): Promise<void> {
    const bounds = await this.#fit(this.bounds);
    if (bounds === this.bounds || this.isDestroyed) return;
    this.bounds = bounds;
    // The page can also move a minimised window, which the protocol cannot.
    this.compositor.run({ do: 'move-window', bounds });
  }

  async #fit(bounds: Rectangle): Promise<Rectangle> {
    if (!this.#hasScreens || this.isDestroyed) return bounds;
    const { screenInfos = [] } = await this.compositor
      .command('Emulation.getScreenInfos')
      .catch(() => ({}) as Params);
    const screens = screenInfos.map((screen: Params) => ({
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    }));
    return fitToScreens(bounds, screens);
  }

  async #readBounds(): Promise<void> {
    const windowId = await this.#windowId.promise.catch(() => undefined);
    if (windowId === undefined) return;
    const answer = await this.#browser
      ?.send('Browser.getWindowBounds', { windowId })
      .catch(() => undefined);
    // Until the first show, the window reports the state that it will open in.
    if (!answer || this.awaitsFirstShow) return;
    const { left: x, top: y, width, height, windowState } = answer.bounds;
    this.isMaximized = windowState === 'maximized';
    this.isMinimized = windowState === 'minimized';
    this.bounds = { x, y, width, height };
    this.emit('bounds-changed', this.bounds);
    if (windowState === 'normal') this.#enforceMinSize();
  }

  /** The browser has no minimum window size, so the window grows back after resizing stops. */
  #enforceMinSize(): void {
    clearTimeout(this.#sizeTimer);
    const { bounds } = this;
    const width = Math.max(bounds.width, this.#minSize.width);
    const height = Math.max(bounds.height, this.#minSize.height);
    const isTooSmall = (wanted: Rectangle) =>
      wanted.width > bounds.width || wanted.height > bounds.height;
    if (!isTooSmall({ ...bounds, width, height })) return;
    this.#sizeTimer = setTimeout(async () => {
      // A scaled screen can be smaller than that.
      const fitting = await this.#fit({ ...bounds, width, height });
      if (isTooSmall(fitting)) await this.setBounds(fitting).catch(() => {});
    }, 400);
  }
}
