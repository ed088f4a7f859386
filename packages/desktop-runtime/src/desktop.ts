import { mkdirSync } from 'node:fs';
import type { BrowserExit } from './browser/browser-process.ts';
import type { ProtocolSession } from './browser/protocol.ts';
import { assertDisplay, Carrier } from './carrier.ts';
import type { Accelerator, Notice } from './compositor/commands.ts';
import { Compositor } from './compositor/compositor.ts';
import { StartFailure } from './failure.ts';
import { holdProfile } from './instance.ts';
import type {
  ApplicationEvents,
  Desktop,
  DesktopOptions,
  MenuItem,
  PageOptions,
  Theme,
  WindowOptions,
} from './interface.ts';
import { Listeners } from './listeners.ts';
import { DesktopPage, greet, type PageHost } from './page.ts';
import { PartitionSession } from './session.ts';
import { DesktopDialogs } from './surfaces/dialogs.ts';
import { MenuModel } from './surfaces/menu-model.ts';
import { NativeSurfaces } from './surfaces/native-surfaces.ts';
import { readFolder } from './surfaces/read-folder.ts';
import { completeTheme } from './surfaces/theme.ts';
import { useMenuItem } from './surfaces/use-menu-item.ts';
import { PlacedPage } from './view.ts';
import { Window, type WindowHost } from './window.ts';

const DEFAULT_PARTITION = 'persist:main';

/** The key that opens the first menu of the strip. */
const OPEN_MENU = { id: 0, key: 'f10', control: false, alt: false, shift: false, meta: false };

export function startDesktop(options: DesktopOptions): Desktop {
  return new RunningDesktop(options) as unknown as Desktop;
}

class RunningDesktop extends Listeners<ApplicationEvents> implements PageHost, WindowHost {
  readonly ready: Promise<void>;
  readonly schemes;
  readonly receiver;
  readonly pagesByToken = new Map<string, DesktopPage>();
  readonly dialogs: DesktopDialogs;
  isQuitting = false;
  windows: Window[] = [];
  #options: DesktopOptions;
  #sessions = new Map<string, PartitionSession>();
  #carrier: Carrier;
  #compositors = new Map<number, Compositor>();
  #lastWindowId = 0;
  #releaseProfile: (() => void) | undefined;
  #closeRelay: (() => void) | undefined;
  #surfaces: NativeSurfaces;
  #menu: MenuModel;
  #theme: Required<Theme>;

  constructor(options: DesktopOptions) {
    super();
    this.#options = options;
    this.#surfaces = new NativeSurfaces(options.testRelayFile !== undefined);
    this.schemes = (options.schemes ?? []).map((scheme) =>
      typeof scheme === 'string' ? { name: scheme } : scheme,
    );
    this.receiver = options.messages;
    this.#menu = this.readMenu([]);
    this.#theme = completeTheme(options.theme ?? { mode: 'light' });
    this.dialogs = new DesktopDialogs(this.#surfaces, () => this.focusedWindow ?? this.windows[0]);
    this.#carrier = new Carrier({
      name: options.name,
      icon: options.icon ?? new URL('./compositor/icon.png', import.meta.url),
      profileFolder: options.profileFolder,
      browserPath: options.browserPath,
      isUnseen: options.unseen ?? false,
      schemes: this.schemes,
      server: {
        answer: (request, partition) => this.session(partition).answer(request),
        connect: (socket) => {
          socket.once('message', (hello) => {
            const frame = greet(this, String(hello), (text) => socket.send(text));
            if (!frame) return socket.terminate();
            socket.on('message', (text) => frame.receive(String(text)));
            socket.on('close', () => frame.end());
          });
        },
      },
      firstCommands: (windowId) => this.#compositors.get(windowId)?.begin() ?? [],
      onExit: (exit) => this.#browserGone(exit),
    });
    this.ready = this.#start();
    this.ready.then(
      () => this.emit('ready', undefined),
      () => this.#carrier.end(),
    );
  }

  async #start(): Promise<void> {
    const { profileFolder, prepareProfile, unseen = false, testRelayFile } = this.#options;
    assertDisplay(unseen);
    mkdirSync(profileFolder, { recursive: true, mode: 0o700 });
    this.#releaseProfile = await holdProfile(profileFolder, (launch) => {
      this.emit('second-launch', launch);
    });
    if (!this.#releaseProfile) {
      throw new StartFailure('ALREADY_RUNNING', `${this.#options.name} is already running.`);
    }
    prepareProfile?.();
    await this.#carrier.start();
    if (testRelayFile) {
      const { openRelay } = await import('./relay.ts');
      this.#closeRelay = await openRelay(
        testRelayFile,
        () => this.#carrier.connection,
        this.#surfaces,
      );
    }
  }

  setApplicationMenu(items: readonly MenuItem[]): void {
    this.#menu = this.readMenu(items);
    for (const window of this.windows) this.#showMenu(window);
    for (const page of this.pagesByToken.values()) page.tellAccelerators();
  }

  #showMenu({ compositor }: Window): void {
    const { accelerators } = this;
    compositor.run({ do: 'menu-bar', menus: this.#menu.menus, accelerators });
  }

  get accelerators(): Accelerator[] {
    return [OPEN_MENU, ...this.#menu.accelerators];
  }

  readMenu(items: readonly MenuItem[]): MenuModel {
    return new MenuModel(items, this.#options.name);
  }

  useAccelerator(page: DesktopPage | undefined, id: number, window = this.#windowOf(page)): void {
    const item = this.#menu.find(id);
    if (id === OPEN_MENU.id) window?.compositor.run({ do: 'open-menu-bar' });
    else if (item) this.useMenuItem(item, window, page?.id);
  }

  useMenuItem(item: MenuItem, window: Window | undefined, focusedPageId?: number): void {
    const page = focusedPageId === undefined ? window?.page : this.findPage(focusedPageId);
    const { name, version } = this.#options;
    useMenuItem(item, {
      window,
      page,
      about: () => this.dialogs.message({ message: name, detail: version }, window),
      quit: () => this.quit(),
    }).catch((error) => console.error('[desktop-runtime] a menu entry failed:', error));
  }

  #windowOf(page: DesktopPage | undefined): Window | undefined {
    return this.windows.find(
      (window) => window.page === page || window.views.some((view) => view.page === page),
    );
  }

  setTheme(theme: Theme): void {
    this.#theme = completeTheme(theme);
    for (const { compositor } of this.windows) compositor.run({ do: 'theme', theme: this.#theme });
  }

  get defaultSession(): PartitionSession {
    return this.session(DEFAULT_PARTITION);
  }

  get focusedWindow(): Window | undefined {
    return this.windows.find(({ isFocused }) => isFocused);
  }

  session(partition: string): PartitionSession {
    const session = this.#sessions.get(partition) ?? new PartitionSession(partition);
    this.#sessions.set(partition, session);
    return session;
  }

  findPage(pageId: number): DesktopPage | undefined {
    return [...this.pagesByToken.values()].find(({ id }) => id === pageId);
  }

  entranceTo(address: string, partition: string): string {
    return this.#carrier.server.entranceTo(address, partition);
  }

  attach(sessionId: string): ProtocolSession {
    return this.#carrier.connection.session(sessionId);
  }

  attachTo(targetId: string): Promise<ProtocolSession> {
    return this.#carrier.connection.attachTo(targetId);
  }

  createWindow(options: WindowOptions): Window {
    const compositor = this.#createCompositor();
    const page = this.#createPage(options.page);
    const window = new Window(this, compositor, page, { title: this.#options.name, ...options });
    compositor.run({ do: 'theme', theme: this.#theme });
    this.#showMenu(window);
    compositor.on('notice', (notice) => {
      if (notice.tell === 'read-folder') {
        readFolder(notice.path).then((listing) => compositor.run({ do: 'show-folder', listing }));
      } else if (notice.tell === 'key') page.emit('key', notice.input);
      else if (notice.tell === 'accelerator')
        this.useAccelerator(undefined, notice.accelerator, window);
      else if (notice.tell === 'menu' && notice.request === 0) {
        const item = this.#menu.find(notice.item);
        if (item) this.useMenuItem(item, window, notice.focusedView);
      }
    });
    this.windows.push(window);
    window.on('focus', () => this.emit('window-focused', window));
    window.on('closed', () => {
      this.windows = this.windows.filter((other) => other !== window);
      if (this.windows.length === 0) this.emit('window-all-closed', undefined);
    });
    const place = { bounds: 'all', layer: 0, background: options.page?.background } as const;
    // The caller may name the first address right after this call.
    queueMicrotask(() => page.begin(compositor, place));
    this.#open(window, options);
    return window;
  }

  async #open(window: Window, options: WindowOptions): Promise<void> {
    try {
      await this.ready;
      const targetId = await this.#carrier.open(window.compositor, {
        width: 1280,
        height: 800,
        ...options.bounds,
      });
      await window.opened(this.#carrier.connection.browser, targetId);
    } catch (error) {
      if (!(error instanceof StartFailure)) {
        console.error('[desktop-runtime] a window could not open:', error);
      }
      window.compositor.close();
    }
  }

  createView(options: PageOptions = {}): PlacedPage {
    const page = this.#createPage(options);
    const compositor = this.windows[0]?.compositor;
    if (!compositor) throw new Error('NO_WINDOW: a view needs a window');
    const view = new PlacedPage(page, options.background, (place) =>
      compositor.run({ do: 'place-view', id: page.id, place }),
    );
    queueMicrotask(() => page.begin(compositor, view.place()));
    return view;
  }

  async quit(exitCode = 0): Promise<void> {
    if (this.ask('before-quit')) return;
    this.isQuitting = true;
    for (const window of [...this.windows]) {
      await window.close().catch(() => {});
      if (!window.isDestroyed) {
        this.isQuitting = false;
        return;
      }
    }
    this.emit('will-quit', undefined);
    await this.#carrier.end();
    this.#closeRelay?.();
    this.#releaseProfile?.();
    (this.#options.exit ?? process.exit)(exitCode);
  }

  #createPage(options: PageOptions = {}): DesktopPage {
    const session = (options.session as PartitionSession) ?? this.defaultSession;
    return new DesktopPage(this, session, options.bridges ?? []);
  }

  #createCompositor(): Compositor {
    const compositor = new Compositor(++this.#lastWindowId);
    this.#compositors.set(compositor.windowId, compositor);
    compositor.on('notice', (notice) => {
      if (notice.tell === 'permission') this.#decidePermission(compositor, notice);
      else if ('id' in notice) this.findPage(notice.id)?.hearCompositor(notice);
    });
    compositor.on('closed', () => this.#compositors.delete(compositor.windowId));
    return compositor;
  }

  async #decidePermission(
    compositor: Compositor,
    { id, request, permission, url }: Extract<Notice, { tell: 'permission' }>,
  ): Promise<void> {
    const page = this.findPage(id);
    const session = page?.session as PartitionSession | undefined;
    const isAllowed = page && (await session?.decidePermission({ page, permission, url }));
    compositor.run({ do: 'answer-permission', request, isAllowed: isAllowed ?? false });
  }

  /** All windows went with it. The next one starts it again. */
  #browserGone({ code, signal }: BrowserExit): void {
    if (!this.isQuitting && !(code === 0 && this.windows.length === 0)) {
      const reason = signal === 'SIGKILL' || signal === 'SIGTERM' ? 'killed' : 'crashed';
      this.emit('child-process-gone', { type: 'browser', reason, exitCode: code ?? 0 });
    }
    for (const compositor of [...this.#compositors.values()]) compositor.close();
  }
}
