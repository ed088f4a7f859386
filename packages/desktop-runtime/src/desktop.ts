import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { BrowserProcess } from './browser/browser-process.ts';
import { findBrowser } from './browser/find-browser.ts';
import { browserFlags } from './browser/flags.ts';
import { NewTargets } from './browser/new-targets.ts';
import type { ProtocolSession } from './browser/protocol.ts';
import { Compositor } from './compositor/compositor.ts';
import { installCompositor } from './compositor/install.ts';
import { answerSite } from './compositor/site.ts';
import type {
  ApplicationEvents,
  Desktop,
  DesktopOptions,
  PageOptions,
  WindowOptions,
} from './interface.ts';
import { Listeners } from './listeners.ts';
import { DesktopPage, greet, type PageHost } from './page.ts';
import { retry } from './retry.ts';
import { LocalServer, PlainServer } from './server/local-server.ts';
import { PartitionSession } from './session.ts';
import { PlacedPage } from './view.ts';
import { Window } from './window.ts';

const DEFAULT_PARTITION = 'persist:main';

export function startDesktop(options: DesktopOptions): Desktop {
  return new RunningDesktop(options) as unknown as Desktop;
}

class RunningDesktop extends Listeners<ApplicationEvents> implements PageHost {
  readonly ready: Promise<void>;
  readonly schemes;
  readonly receiver;
  readonly pagesByToken = new Map<string, DesktopPage>();
  isQuitting = false;
  windows: Window[] = [];
  #options: DesktopOptions;
  #sessions = new Map<string, PartitionSession>();
  #server: LocalServer;
  #site: PlainServer;
  #browser: BrowserProcess | undefined;
  #compositors = new Map<number, Compositor>();
  #lastWindowId = 0;
  #targets: NewTargets | undefined;
  #appId = '';

  constructor(options: DesktopOptions) {
    super();
    this.#options = options;
    this.schemes = options.schemes ?? [];
    this.receiver = options.messages;
    this.#server = new LocalServer(this.schemes, {
      answer: (request, partition) => this.session(partition).answer(request),
      connect: (socket) => {
        socket.once('message', (hello) => {
          const frame = greet(this, String(hello), (text) => socket.send(text));
          if (!frame) return socket.terminate();
          socket.on('message', (text) => frame.receive(String(text)));
          socket.on('close', () => frame.end());
        });
      },
    });
    const site = {
      name: options.name,
      icon: readFileSync(options.icon ?? new URL('./compositor/icon.png', import.meta.url)),
      color: '#202124',
      firstCommands: (windowId: number) => this.#compositors.get(windowId)?.begin() ?? [],
    };
    this.#site = new PlainServer((path) => answerSite(site, path));
    this.ready = this.#start();
    this.ready.then(
      () => this.emit('ready', undefined),
      () => this.#closeServers(),
    );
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
    return this.#server.entranceTo(address, partition);
  }

  attach(sessionId: string): ProtocolSession {
    return this.#connection.session(sessionId);
  }

  attachTo(targetId: string): Promise<ProtocolSession> {
    return this.#connection.attachTo(targetId);
  }

  get #connection() {
    if (!this.#browser) throw new Error('NOT_READY: the desktop has not started yet');
    return this.#browser.connection;
  }

  async #start(): Promise<void> {
    const { profileFolder, browserPath, unseen = false } = this.#options;
    const program = findBrowser(browserPath);
    mkdirSync(profileFolder, { recursive: true, mode: 0o700 });
    this.#options.prepareProfile?.();
    const idFile = join(profileFolder, 'compositor.json');
    const known = existsSync(idFile) ? JSON.parse(readFileSync(idFile, 'utf8')).appId : undefined;
    const flags = browserFlags({
      profileFolder,
      isUnseen: unseen,
      mustInstall: !known,
      sitePort: await this.#site.port,
      ...(await this.#server.browserFlags()),
    });
    this.#browser = new BrowserProcess(program, flags, process.env);
    this.#browser.exited.then(() => this.#browserGone());
    this.#appId = known ?? (await this.#install(this.#browser, idFile));
    this.#targets = new NewTargets(this.#connection);
    this.#targets.watch();
  }

  async #install(browser: BrowserProcess, idFile: string): Promise<string> {
    await browser.answered;
    const appId = await installCompositor(browser.connection);
    writeFileSync(idFile, JSON.stringify({ appId }));
    return appId;
  }

  createWindow(options: WindowOptions): Window {
    const compositor = this.#createCompositor();
    const page = this.#createPage(options.page);
    const window = new Window(compositor, page, options);
    this.windows.push(window);
    compositor.on('notice', (notice) => {
      if ('id' in notice) this.findPage(notice.id)?.hearCompositor(notice);
      if (notice.tell === 'permission') this.#decidePermission(compositor, notice);
    });
    window.on('focus', () => this.emit('window-focused', window));
    window.on('closed', () => {
      this.windows = this.windows.filter((other) => other !== window);
      if (this.windows.length === 0) this.emit('window-all-closed', undefined);
    });
    // The caller may name the first address right after this call.
    queueMicrotask(() =>
      page.begin(compositor, { bounds: 'all', layer: 0, background: options.page?.background }),
    );
    this.#open(compositor, options, false).then(
      (targetId) => window.opened(this.#connection.browser, targetId),
      (error) => {
        console.error('[desktop-runtime] a window could not open:', error);
        compositor.close();
      },
    );
    return window;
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
    await Promise.all(this.windows.map((window) => window.destroy().catch(() => {})));
    this.emit('will-quit', undefined);
    await this.#browser?.end();
    this.#closeServers();
    process.exitCode = exitCode;
  }

  #createPage(options: PageOptions = {}): DesktopPage {
    const session = (options.session as PartitionSession) ?? this.defaultSession;
    return new DesktopPage(this, session, options.bridges ?? []);
  }

  #createCompositor(): Compositor {
    const compositor = new Compositor(++this.#lastWindowId);
    this.#compositors.set(compositor.windowId, compositor);
    return compositor;
  }

  async #open(
    compositor: Compositor,
    { bounds = {} }: WindowOptions,
    hidden: boolean,
  ): Promise<string> {
    await this.ready;
    const { browser } = this.#connection;
    const targets = this.#targets as NewTargets;
    const url = `isolated-app://${this.#appId}/?window=${compositor.windowId}`;
    const { x: left, y: top, width = 1280, height = 800 } = bounds;
    const target = hidden ? { url, hidden } : { url, newWindow: true, left, top, width, height };
    // The browser answers before it knows its installed sites.
    targets.nextWindow(url).then((session) => compositor.open(session, targets));
    const { targetId } = await retry(() => browser.send('Target.createTarget', target), 10_000);
    return targetId;
  }

  async #decidePermission(
    compositor: Compositor,
    {
      id,
      request,
      permission,
      url,
    }: { id: number; request: number; permission: string; url: string },
  ): Promise<void> {
    const page = this.findPage(id);
    const isAllowed =
      (await (page?.session as PartitionSession)?.decidePermission({
        page: page!,
        permission,
        url,
      })) ?? false;
    compositor.run({ do: 'answer-permission', request, isAllowed });
  }

  #browserGone(): void {
    for (const compositor of this.#compositors.values()) compositor.close();
  }

  #closeServers(): void {
    this.#server.close();
    this.#site.close();
  }
}
