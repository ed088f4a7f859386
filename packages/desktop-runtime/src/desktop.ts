import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserExit } from './browser/browser-process.ts';
import type { Params, ProtocolSession } from './browser/protocol.ts';
import { BrowserHost } from './browser-host.ts';
import type { Notice } from './compositor/commands.ts';
import { Compositor } from './compositor/compositor.ts';
import { CompositorBluetooth } from './devices/bluetooth.ts';
import { watchDownloads } from './downloads.ts';
import { StartFailure } from './failure.ts';
import type {
  ApplicationEvents,
  ChildProcessGone,
  Desktop,
  DesktopOptions,
  GpuInfo,
  MenuItem,
  NotificationOptions,
  PageOptions,
  PrintOptions,
  ProcessInfo,
  Remove,
  Scheme,
  Theme,
  WindowOptions,
} from './interface.ts';
import { type Launch, launchBrowser } from './launch.ts';
import { Listeners } from './listeners.ts';
import { acceptFrame, DesktopPage, type PageHost } from './page.ts';
import { toPermissionRequest } from './permissions.ts';
import { PowerWatch } from './power.ts';
import { printCopy } from './print-copy.ts';
import { ProcessList, readGpuInfo } from './processes.ts';
import type { RelayHost } from './relay.ts';
import { PartitionSession, type SessionHost } from './session.ts';
import { ApplicationMenu } from './surfaces/application-menu.ts';
import { DesktopClipboard } from './surfaces/clipboard.ts';
import { DesktopDialogs } from './surfaces/dialogs.ts';
import { NativeSurfaces } from './surfaces/native-surfaces.ts';
import { openWithSystem, showInFolder } from './surfaces/open-external.ts';
import { completeTheme } from './surfaces/theme.ts';
import { WaitingDialogs } from './surfaces/waiting-dialogs.ts';
import { TypingWatch } from './typing-watch.ts';
import { DesktopView } from './view.ts';
import { Window } from './window.ts';

const DEFAULT_PARTITION = 'persist:main';
const CLOSE_TIMEOUT_MS = 3000;

/**
 * Returns immediately, so that the caller's start-up runs in parallel with the browser's. Failures
 * reject `ready`.
 */
export function startDesktop(options: DesktopOptions): Desktop {
  return new RunningDesktop(options);
}

/** A browser that hangs must not keep the program from ending. */
function closeInTime(window: Window): Promise<unknown> {
  const limit = new Promise((resolve) => setTimeout(resolve, CLOSE_TIMEOUT_MS).unref());
  return Promise.race([window.close(), limit]);
}

class RunningDesktop
  extends Listeners<ApplicationEvents>
  implements Desktop, PageHost, SessionHost
{
  readonly ready: Promise<void>;
  readonly schemes: readonly Scheme[];
  readonly receiver;
  readonly pagesByToken = new Map<string, DesktopPage>();
  readonly clipboard: DesktopClipboard;
  readonly dialogs: DesktopDialogs;
  readonly bluetooth = new CompositorBluetooth(() => this.#frontWindow().compositor);
  readonly power = new PowerWatch();
  readonly typing = new TypingWatch();
  readonly crashFolder: string;
  isQuitting = false;
  #quitting: Promise<void> | undefined;
  systemTheme: 'light' | 'dark' = 'light';
  windows: Window[] = [];
  #options: DesktopOptions;
  #sessions = new Map<string, PartitionSession>();
  #browserHost: BrowserHost;
  #views = new Set<DesktopView>();
  #lastWindowId = 0;
  #menu: ApplicationMenu;
  #theme: Required<Theme>;
  #surfaces: NativeSurfaces;
  #processes = new ProcessList();
  #waitingDialogs = new WaitingDialogs(() => this.#sendKeyRules());
  readonly #closeRelays: (() => void)[] = [];

  constructor(options: DesktopOptions) {
    super();
    this.#options = options;
    const launch = 'launch' in options ? (options.launch as Launch) : launchBrowser(options);
    this.schemes = launch.schemes;
    this.crashFolder = launch.crashFolder;
    launch.acceptLaunch = (other) => {
      if (this.isQuitting) return false;
      // Emit after the other `ready` handlers, which may be about to open the requested window.
      const tell = () => setImmediate(() => this.emit('second-launch', other));
      this.ready.then(tell, () => {});
      return true;
    };
    this.receiver = options.messages;
    this.#surfaces = new NativeSurfaces(options.testRelayFile !== undefined);
    this.dialogs = new DesktopDialogs(
      this.#surfaces,
      () => this.#frontWindow(),
      this.typing,
      this.#waitingDialogs,
    );
    this.clipboard = new DesktopClipboard(() => this.#frontWindow());
    this.#theme = completeTheme(options.theme ?? { mode: 'light' });
    const { name, version } = options;
    this.#menu = new ApplicationMenu({
      name,
      showAbout: (window) =>
        this.dialogs.message({ message: name, detail: version, askedBy: window?.page }, window),
      quit: () => this.quit(),
      noteChoice: (window) => this.typing.noteAct(window.page),
      findPage: (id) => this.findPage(id),
    });
    this.#browserHost = new BrowserHost(launch, {
      name,
      icon: options.icon ?? new URL('./compositor/icon.png', import.meta.url),
      readFont: options.readFont,
      server: {
        answer: (request, partition) => this.session(partition).answer(request),
        acceptFrame: (hello, write) => acceptFrame(this, hello, write),
      },
      firstCommands: (token) =>
        this.windows.find(({ compositor }) => compositor.token === token)?.compositor.begin() ?? [],
      onFirstWindow: (browser) =>
        watchDownloads(browser, join(launch.options.profileFolder, 'downloads'), (frameId) =>
          [...this.pagesByToken.values()].find((page) => page.hasFrame(frameId)),
        ),
      onProcessGone: (gone) => this.#processGone(gone),
      onExit: (exit) => this.#browserGone(exit),
    });
    this.ready = this.#start().catch((error) => {
      // Errors caused by quitting during start-up are not failures.
      if (this.isQuitting) return new Promise(() => {});
      throw error;
    });
    this.ready.then(
      () => this.emit('ready', undefined),
      () => this.#browserHost.end(),
    );
  }

  async #start(): Promise<void> {
    const { testRelayFile, debugRelay } = this.#options;
    const relay = testRelayFile || debugRelay ? import('./relay.ts') : undefined;
    await this.#browserHost.start();
    if (!relay) return;
    const { openRelay } = await relay;
    const host: RelayHost = {
      getConnection: () => this.#browserHost.connection,
      surfaces: this.#surfaces,
    };
    if (testRelayFile) this.#closeRelays.push(await openRelay(testRelayFile, host));
    if (debugRelay) this.#closeRelays.push(await openRelay(debugRelay.file, host, debugRelay.port));
  }

  quit(exitCode = 0): Promise<void> {
    if (!this.#quitting) this.emit('before-quit', undefined);
    this.#quitting ??= this.#quit(exitCode);
    return this.#quitting;
  }

  async #quit(exitCode: number): Promise<void> {
    this.isQuitting = true;
    for (const window of [...this.windows]) {
      await closeInTime(window);
      if (!window.isClosing) {
        this.isQuitting = false;
        this.#quitting = undefined;
        return;
      }
    }
    await this.#end();
    (this.#options.exit ?? process.exit)(exitCode);
  }

  shutDown(): Promise<void> {
    if (!this.#quitting) this.emit('before-quit', undefined);
    this.#quitting ??= this.#shutDown();
    return this.#quitting;
  }

  async #shutDown(): Promise<void> {
    this.isQuitting = true;
    for (const window of [...this.windows]) await closeInTime(window);
    await this.#end();
  }

  async #end(): Promise<void> {
    this.emit('will-quit', undefined);
    await this.#browserHost.end();
    for (const close of this.#closeRelays) close();
  }

  #processGone(gone: ChildProcessGone): void {
    if (this.isQuitting) return;
    if (gone.name === 'Network Service') {
      // Session cookies, including our auth cookie, died with that process.
      for (const session of this.#sessions.values()) {
        if (session.pages.size > 0) session.restoreAuthCookies().catch(() => {});
        else this.#browserHost.server.forgetEntries(session.partition);
      }
    }
    this.emit('child-process-gone', gone);
  }

  /** All windows died with the browser. Opening a new window restarts it. */
  #browserGone({ code, signal }: BrowserExit): void {
    if (!this.isQuitting) {
      const reason = signal === 'SIGKILL' || signal === 'SIGTERM' ? 'killed' : 'crashed';
      this.emit('child-process-gone', { type: 'browser', reason, exitCode: code ?? 0 });
    }
    for (const { compositor } of [...this.windows]) compositor.close();
  }

  // Windows and views

  get focusedWindow(): Window | undefined {
    return this.windows.find(({ isFocused }) => isFocused);
  }

  /** Hosts dialogs and clipboard access that name no window. */
  #frontWindow(): Window {
    const window = this.focusedWindow ?? this.windows[0];
    if (!window) throw new Error('NO_WINDOW: this needs an open window');
    return window;
  }

  createWindow(options: WindowOptions): Window {
    const compositor = this.#createCompositor();
    const page = this.#createPage(options.page);
    const window = new Window(compositor, page, this.#menu, {
      title: this.#options.name,
      ...options,
    });
    const decorate = () => {
      compositor.run({ do: 'theme', theme: this.#theme });
      this.#menu.show(window);
    };
    decorate();
    compositor.on('renewed', decorate);
    this.windows.push(window);
    window.on('focus', () => this.emit('window-focused', window));
    window.on('closed', () => {
      this.windows = this.windows.filter((other) => other !== window);
      if (this.windows.length === 0) this.emit('window-all-closed', undefined);
    });
    window.beforeDestroy = async () => {
      await this.#rescueViews(window);
      await compositor.finishViews();
    };
    this.#open(window);
    return window;
  }

  async #open(window: Window): Promise<void> {
    try {
      const targetId = await this.#browserHost.open(
        window.compositor,
        window.bounds,
        window.awaitsFirstShow,
      );
      const { connection, isHeadless } = this.#browserHost;
      await window.opened(connection.browser, targetId, !isHeadless);
    } catch (error) {
      // A start failure has already been reported through `ready`.
      if (!(error instanceof StartFailure) && !window.isClosing) {
        console.error('[desktop-runtime] a window could not open:', error);
      }
      window.compositor.close();
    }
  }

  /** Moves detached views out of a closing window, and waits for all views that are leaving. */
  async #rescueViews(closing: Window): Promise<void> {
    const remaining = this.windows.find(({ isClosing }) => !isClosing);
    if (!remaining || this.isQuitting) return;
    for (const view of this.#views) {
      if (!view.window && view.compositor === closing.compositor) view.moveTo(remaining.compositor);
    }
    await Promise.all([...this.#views].map(({ page }) => page.moved));
  }

  createView(options: PageOptions = {}): DesktopView {
    const [first] = this.windows;
    if (!first) throw new Error('NO_WINDOW: a view needs an open window');
    return this.createViewIn(first.compositor, options);
  }

  createViewIn(compositor: Compositor, options: PageOptions): DesktopView {
    const view = new DesktopView(this.#createPage(options), compositor, options.background);
    this.#views.add(view);
    view.page.once('destroyed', () => this.#views.delete(view));
    return view;
  }

  createHiddenPage(options: PageOptions & { width?: number; height?: number } = {}): DesktopPage {
    const view = this.createView(options);
    const { width = 1280, height = 800 } = options;
    view.setBounds({ x: 0, y: 0, width, height });
    view.park();
    return view.page;
  }

  #createPage(options: PageOptions = {}): DesktopPage {
    const session = (options.session as PartitionSession) ?? this.defaultSession;
    const page = new DesktopPage(this, session, options);
    page.on('key', (key) => this.typing.noteKey(page, key));
    page.on('pointer-down', () => this.typing.noteClick());
    return page;
  }

  #createCompositor(): Compositor {
    const compositor = new Compositor(++this.#lastWindowId);
    compositor.on('notice', (notice) => {
      if (notice.type === 'permission') this.#decidePermission(compositor, notice);
      else if (notice.type === 'system-theme') this.systemTheme = notice.mode;
      else if ('id' in notice) this.findPage(notice.id)?.handleNotice(notice);
    });
    return compositor;
  }

  async #decidePermission(
    compositor: Compositor,
    { id, request, permission, url }: Extract<Notice, { type: 'permission' }>,
  ): Promise<void> {
    const page = this.findPage(id);
    const devices = permission === 'media' ? await page?.mediaDevices() : undefined;
    const isAllowed =
      (await page?.session.decidePermission({
        ...toPermissionRequest(page, permission, url, this.schemes),
        devices,
      })) ?? false;
    compositor.run({ do: 'answer-permission', request, isAllowed });
  }

  // Pages and sessions

  findPage(pageId: number): DesktopPage | undefined {
    return [...this.pagesByToken.values()].find(({ id }) => id === pageId);
  }

  get defaultSession(): PartitionSession {
    return this.session(DEFAULT_PARTITION);
  }

  session(partition: string): PartitionSession {
    const session = this.#sessions.get(partition) ?? new PartitionSession(partition, this);
    this.#sessions.set(partition, session);
    return session;
  }

  get userAgent(): string {
    return this.builtInUserAgent.replace('Headless', '');
  }

  get builtInUserAgent(): string {
    return this.#browserHost.userAgent;
  }

  printCopy(archive: string, options: PrintOptions): Promise<Uint8Array> {
    return printCopy(this.#browserHost.connection, archive, options);
  }

  authCookies(partition: string): Params[] {
    return this.#browserHost.server.authCookies(partition);
  }

  entryUrl(address: string, partition: string): string {
    return this.#browserHost.server.entryUrl(address, partition);
  }

  attach(sessionId: string): ProtocolSession {
    return this.#browserHost.connection.session(sessionId);
  }

  attachTo(targetId: string): Promise<ProtocolSession> {
    return this.#browserHost.connection.attachTo(targetId);
  }

  openDevTools(targetId: string, onClosed: () => void): Promise<() => void> {
    return this.#browserHost.openDevTools(targetId, onClosed);
  }

  // Menu and theme

  setApplicationMenu(items: readonly MenuItem[]): void {
    this.#menu.set(items);
    for (const window of this.windows) this.#menu.show(window);
    this.#sendKeyRules();
  }

  #sendKeyRules(): void {
    for (const page of this.pagesByToken.values()) page.sendKeyRules();
  }

  get firstAccelerators() {
    return this.#waitingDialogs.accelerators;
  }

  get accelerators() {
    return this.#menu.accelerators;
  }

  isFocusElsewhere(page: DesktopPage): boolean {
    const [latest] = this.windows.toSorted((a, b) => b.activeAt - a.activeAt);
    return latest?.shows(page) === false;
  }

  async settleFocus(page: DesktopPage): Promise<void> {
    // The window that the user has really left says so meanwhile.
    await sleep(300);
    const window = this.windows.find((one) => one.shows(page));
    if (window?.isFocused && this.windows.some((one) => one !== window && one.isFocused))
      window.giveUpFocus();
  }

  offerEntrance(page: DesktopPage, request: number, isShown: () => boolean): Remove {
    const window = this.windows.find((one) => one.shows(page));
    return window ? this.#waitingDialogs.addIn(window, request, isShown) : () => {};
  }

  useAccelerator(page: DesktopPage, id: number): void {
    if (this.#waitingDialogs.use(id)) return;
    const window = this.windows.find((one) => one.shows(page));
    this.#menu.choose(id, window, page.id);
  }

  setTheme(theme: Theme): void {
    this.#theme = completeTheme(theme);
    for (const { compositor } of this.windows) compositor.run({ do: 'theme', theme: this.#theme });
  }

  // System integration

  notify({ title, body, onClick }: NotificationOptions): Remove {
    let isWanted = true;
    const compositor = this.windows[0]?.compositor;
    const show = async () => {
      const answer = await compositor?.askUser<'notification'>((request) => ({
        do: 'notify',
        request,
        title,
        body,
      }));
      return answer?.isClicked ? 'click' : null;
    };
    this.#surfaces.show('notification', { title, body }, show).then((answer) => {
      if (answer === 'click' && isWanted) onClick?.();
    });
    return () => {
      isWanted = false;
    };
  }

  async openExternal(url: string): Promise<void> {
    await this.#surfaces.show('open-external', url, async () => {
      const failure = await openWithSystem(url);
      if (failure) throw new Error(`OPEN_FAILED: ${failure}`);
      return null;
    });
  }

  openPath(path: string): Promise<string> {
    return this.#surfaces.show('open-path', path, () => openWithSystem(path));
  }

  showInFolder(path: string): void {
    this.#surfaces.show('show-in-folder', path, async () => {
      await showInFolder(path);
      return null;
    });
  }

  async processes({ skipsMemory = false } = {}): Promise<ProcessInfo[]> {
    await this.ready;
    return this.#processes.read(this.#browserHost.connection.browser, skipsMemory);
  }

  async gpuInfo(): Promise<GpuInfo> {
    await this.ready;
    return readGpuInfo(this.#browserHost.connection.browser);
  }
}
