// The public interface of the runtime. Nothing here depends on the browser behind it.
import type { PageState, UserState } from './page-state.ts';

export type { PageState, UserState };

export type Remove = () => void;

/** An event source. `on` returns a function that removes the listener. */
export interface Listens<Events> {
  on<E extends keyof Events>(event: E, listener: (detail: Events[E]) => void): Remove;
  once<E extends keyof Events>(event: E, listener: (detail: Events[E]) => void): Remove;
}

/** Passed to listeners that may prevent an action. `cancel` must be called synchronously. */
export interface Cancellable {
  cancel(): void;
}

/** In device-independent pixels; for views, inside the window's content. */
export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

// ---- The application ----

/** What the browser needs to know before it starts. */
export interface LaunchOptions {
  /** Holds all page storage. Only one running desktop can use it at a time. */
  profileFolder: string;
  /**
   * Runs while this process holds the profile and before anything opens it. A profile that it finds
   * damaged is checked, and repaired if need be, before the first window opens. With `isDark`, new
   * windows are dark until their first frame.
   */
  prepareProfile?: () => Promise<{ isDamaged: boolean; isDark?: boolean }>;
  /** Custom URL schemes that pages may load from. */
  schemes?: readonly (Scheme | string)[];
  /** Runs without a display. */
  headless?: boolean;
  /** The browser executable; detected automatically when absent. */
  browserPath?: string;
}

/** Returned by `launchBrowser`: a browser that starts while the program is still loading. */
export interface BrowserLaunch {
  readonly options: LaunchOptions;
}

export type DesktopOptions = ProgramOptions & (LaunchOptions | { launch: BrowserLaunch });

export interface ProgramOptions {
  /** Shown in the title strip, in notifications and by the system. */
  name: string;
  /** Shown by the menu entry About. */
  version?: string;
  /** Receives the messages of all pages. */
  messages: MessageReceiver;
  /** A PNG file of at least 256 × 256 pixels. */
  icon?: string;
  /** The typeface of the title strip, menus and dialogs, as WOFF2. */
  readFont?(weight: number): Promise<Uint8Array | undefined>;
  theme?: Theme;
  /** Lets a test drive the pages and answer dialogs; see `testing.ts`. Writes its address to this file. */
  testRelayFile?: string;
  /** The same relay on a fixed port, for a developer's tools. Native UI stays real. */
  debugRelay?: { port: number; file: string };
  /** How `quit` ends the process; `process.exit` when absent. */
  exit?: (exitCode: number) => void;
}

export interface Scheme {
  /** For example `kivostrell`, of `kivostrell://shell/index.html`. */
  name: string;
  /** Hosts in which each top-level folder is a separate origin, with its own storage and process. */
  foldersApart?: readonly string[];
}

/** Why a desktop could not start. The error's message tells the user what to do. */
export type StartFailureCode =
  | 'NO_DISPLAY'
  | 'BROWSER_NOT_FOUND'
  | 'BROWSER_FAILED'
  | 'PROFILE_BUSY'
  /**
   * Not an error: the running desktop was notified of this launch, and this process should exit.
   */
  | 'ALREADY_RUNNING';

export interface ApplicationEvents {
  ready: undefined;
  /**
   * `quit` was called, and the program's services stop. To ask the user first, do so before that call. May
   * fire more than once.
   */
  'before-quit': undefined;
  /** The last event: windows are gone, the process ends after it. */
  'will-quit': undefined;
  'window-all-closed': undefined;
  /** The user came back to the program (dock icon) while it was running. */
  activate: undefined;
  /** Somebody started the program again on the same profile. */
  'second-launch': { args: string[]; workingFolder: string };
  'child-process-gone': ChildProcessGone;
  'window-focused': DesktopWindow;
}

export interface ChildProcessGone {
  /** `browser`: the browser itself exited, and all windows with it. */
  type: 'browser' | 'gpu' | 'utility' | 'other';
  /** For example "Network Service". */
  name?: string;
  reason: 'clean-exit' | 'abnormal-exit' | 'killed' | 'crashed' | 'oom' | 'launch-failed';
  exitCode: number;
}

export interface Desktop extends Listens<ApplicationEvents> {
  /** Fails with a `StartFailure`. Windows and views may be made before; they wait for it. */
  readonly ready: Promise<void>;
  readonly isQuitting: boolean;
  readonly windows: readonly DesktopWindow[];
  readonly focusedWindow: DesktopWindow | undefined;
  readonly defaultSession: Session;
  readonly clipboard: Clipboard;
  readonly dialogs: Dialogs;
  readonly bluetooth: Bluetooth;
  readonly power: Listens<PowerEvents> & {
    /** Notices a sleep that has just ended now, and not only some seconds later. */
    check(): void;
  };
  readonly typing: Typing;

  createWindow(options: WindowOptions): DesktopWindow;
  /** Creates a view that is not attached to a window yet; its page can already load. */
  createView(options?: PageOptions): View;
  /** A page that renders but is never shown: for silent rendering and probing. */
  createHiddenPage(options?: PageOptions & { width?: number; height?: number }): Page;
  /** `persist:NAME` stays on disk; any other name lives as long as the program. */
  session(partition: string): Session;
  findPage(pageId: number): Page | undefined;

  setApplicationMenu(items: readonly MenuItem[]): void;
  setTheme(theme: Theme): void;
  readonly systemTheme: 'light' | 'dark';

  notify(notification: NotificationOptions): Remove;

  /** Opens an address in the user's own browser. */
  openExternal(url: string): Promise<void>;
  /** Opens a file with its default program. Returns an error message, or an empty string. */
  openPath(path: string): Promise<string>;
  showInFolder(path: string): void;

  /** Reading memory is the costly part; `skipsMemory` reports 0 instead. */
  processes(options?: { skipsMemory?: boolean }): Promise<ProcessInfo[]>;
  gpuInfo(): Promise<GpuInfo>;
  /** Where reports of crashed processes are written. */
  readonly crashFolder: string;

  /** Goes through `before-quit`, closes the windows, then `will-quit`, and ends the process. */
  quit(exitCode?: number): Promise<void>;
  /** A `quit` that nothing can cancel, and after which the process goes on: to install an update. */
  shutDown(): Promise<void>;
}

export interface ProcessInfo {
  pid: number;
  type: 'browser' | 'gpu' | 'page' | 'utility' | 'other';
  /** Share of one processor since the last call, in percent. */
  cpuPercent: number;
  /** On Linux shared pages are not counted in full, so the values can be summed. 0 on Windows. */
  memoryBytes: number;
}

export interface GpuInfo {
  featureStatus?: Record<string, string>;
  auxAttributes?: Record<string, unknown>;
}

export interface PowerEvents {
  suspend: undefined;
  resume: undefined;
  'lock-screen': undefined;
  'unlock-screen': undefined;
  'user-active': undefined;
  'user-inactive': undefined;
}

// ---- Windows and views ----

export interface WindowOptions {
  title?: string;
  bounds?: Partial<Rectangle>;
  isMaximized?: boolean;
  /** Opens minimised until `show` is called, typically at `ready-to-show`. The page loads meanwhile. */
  isHidden?: boolean;
  minWidth?: number;
  minHeight?: number;
  /** A strip with the menu and the title above the page; without it the page begins at the upper edge. */
  hasTitleStrip?: boolean;
  /** How the page that fills the window is made. */
  page?: PageOptions;
}

export interface WindowEvents {
  /** Emitted once: the page's DOM is ready, or its first load has failed or crashed. */
  'ready-to-show': undefined;
  /** The user or the program wants to close the window. */
  close: Cancellable;
  closed: undefined;
  focus: undefined;
  blur: undefined;
  /** Moved, resized, maximised or restored. */
  'bounds-changed': Rectangle;
  /** The `lang` of the window's page, such as "zh-CN". */
  'language-changed': string;
}

export interface DesktopWindow extends Listens<WindowEvents> {
  readonly id: number;
  readonly isDestroyed: boolean;
  /** The page that fills the window, below all views. */
  readonly page: Page;
  /** The lowest first. */
  readonly views: readonly View[];
  readonly bounds: Rectangle;
  /** The part that the page fills; the bounds of views begin at its corner. */
  readonly contentSize: { width: number; height: number };
  readonly isMaximized: boolean;
  readonly isMinimized: boolean;
  readonly isFocused: boolean;

  setTitle(title: string): void;
  setBounds(bounds: Partial<Rectangle>): Promise<void>;
  show(): Promise<void>;
  hide(): Promise<void>;
  focus(): Promise<void>;
  minimize(): Promise<void>;
  maximize(): Promise<void>;
  restore(): Promise<void>;
  /** Asks the `close` listeners first; `destroy` does not. */
  close(): Promise<void>;
  destroy(): Promise<void>;

  /**
   * Shows the view above all others. Coming from another window, its page reloads; address, session
   * storage, history state, scroll positions and form values are restored.
   */
  addView(view: View): void;
  /**
   * The page stays alive but stops rendering. If this window closes later, the view moves to a
   * remaining one; views that are still attached are destroyed with their window.
   */
  removeView(view: View): void;
  /**
   * Raises the window's page above all views, for modal dialogs. It takes all input, and the views
   * show wherever it paints a transparent background.
   */
  setPageOnTop(isOnTop: boolean): void;

  /** The window as the user sees it, with all its views. */
  capture(options?: CaptureOptions): Promise<Uint8Array>;

  /** Parts of the page that move the window when dragged. They take the clicks there. */
  setDragAreas(areas: readonly Rectangle[]): void;
  /** Where the system's buttons lie over the page, if they do. */
  readonly buttonArea: Rectangle | undefined;

  /** Resolves when the menu has closed. Without a position it opens at the pointer. */
  popUpMenu(items: readonly MenuItem[], at?: { x: number; y: number }): Promise<void>;
}

export interface View {
  readonly page: Page;
  readonly window: DesktopWindow | undefined;
  readonly bounds: Rectangle;
  readonly isVisible: boolean;
  readonly holes: readonly Hole[];
  setBounds(bounds: Rectangle): void;
  /**
   * A hidden view stops rendering, hands the keyboard focus to the window's page and cannot be
   * reached by Tab. Its `alert`, `confirm` and `prompt` dialogs are dismissed silently.
   */
  setVisible(isVisible: boolean): void;
  setBackground(colour: string): void;
  /** Cuts holes through which the window's page shows and takes clicks, for popovers. */
  setHoles(holes: readonly Hole[]): void;
  /** Frames the view like a window: a 32 px title bar with a close button lies above its bounds. */
  setCaption(text: string): void;
  /**
   * Keeps a hidden or removed view rendering behind the window's page until the returned function
   * is called, so that screenshots and synthetic input work. Calls nest; a shown view stays shown.
   * A parked page is inert, unless `isInteractive` lets scripts focus and hit-test its elements.
   */
  park(options?: { isInteractive?: boolean }): Remove;
  destroy(): void;
}

/** In the same coordinates as the bounds of views. Holes may overlap. */
export interface Hole extends Rectangle {
  cornerRadius?: number;
}

// ---- Pages ----

export interface PageOptions {
  session?: Session;
  bridges?: readonly Bridge[];
  background?: string;
  /** Turns on the events `response` and `document-requested`. */
  reportsNetwork?: boolean;
  /** Loads the page from its server, and removes the service workers of its site. */
  removesServiceWorkers?: boolean;
  /** Otherwise web pages of one site share a process, and hang or crash together. Starts slower. */
  hasOwnProcess?: boolean;
}

/** A script that runs before the page's own, in a world that the page cannot reach. */
export interface Bridge {
  /**
   * JavaScript source in which `bridge` is a `BridgeWorld`; `bridgeSource` builds it from a
   * function.
   */
  source: string;
  /** Runs just before `source`, in the page's own world of the top frame: for patching its globals. */
  pageSource?: string;
  /** Runs in the top frame, and in sub-frames at exactly these addresses (query and hash aside). */
  subFrames?: readonly string[];
}

/** What a bridge script finds under the name `bridge`. */
export interface BridgeWorld {
  /** Where this frame was loaded from, in the form `kivostrell://…`, without query and hash. */
  readonly address: string;
  /** Rejects when the receiver throws. */
  call(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (payload: unknown) => void): Remove;
  /**
   * Puts functions and plain data on the page's window, where nothing can replace them. Arguments
   * and results are copied; functions among the arguments can be called back. Several names
   * refer to the very same object.
   */
  expose(name: string | readonly string[], value: unknown): void;
  /** Dispatches an event on the page's window. Its detail is copied like an exposed value. */
  dispatch(type: string, detail: unknown): void;
}

export interface PageEvents {
  'load-started': { url: string };
  navigated: { url: string; isSamePage: boolean };
  'dom-ready': undefined;
  loaded: { url: string };
  'load-failed': { url: string; code: string; isTopFrame: boolean };
  /** Loading has ended in whatever way. `canGoBack` and `canGoForward` are up to date. */
  'load-stopped': undefined;
  /** A request for the top document, with its headers as they were sent. */
  'document-requested': { url: string; method: string; headers: Record<string, string> };
  response: PageResponse;
  /** The page called `window.close`, or the user clicked the close button of its caption. */
  'close-requested': undefined;
  'title-changed': string;
  console: ConsoleLine;
  /** A bridge script threw. */
  'bridge-failed': { message: string; stack?: string };
  crashed: { reason: 'crashed' | 'killed' | 'oom' | 'abnormal-exit'; exitCode: number };
  /** A frame that had a process of its own has lost it. */
  'frame-crashed': { url: string };
  /** Only emitted while `watchForHangs` runs. */
  unresponsive: undefined;
  responsive: undefined;
  /** Emitted before the page sees the key. */
  key: KeyInput;
  /** The user has pressed a mouse button, or touched the page. */
  'pointer-down': undefined;
  'context-menu': ContextMenuRequest;
  /** A link that only another program can open, such as `mailto:`. The page stays. */
  'program-link': Pick<PopupRequest, 'url' | 'isByUser'>;
  'zoom-changed': number;
  /** The last event, emitted while `findPage` still finds the page. */
  destroyed: undefined;
}

export interface PageResponse {
  url: string;
  status: number;
  headers: Record<string, string>;
  /** For example `Document`, `XHR` or `Image`. */
  resourceType: string;
  frameId?: string;
  /** Whether the page itself asked for it, rather than a frame in it. */
  isOfTopFrame: boolean;
}

export type NavigationDecision = (url: string, method: string) => boolean | Promise<boolean>;

export interface PopupOptions extends Omit<PageOptions, 'session'> {
  /** Whether the page gets its `window.opener`, if it has one. */
  keepsOpener: boolean;
}

export interface PopupRequest {
  url: string;
  features: string;
  /** Whether a click or key of the user asked for it. Each of these allows one popup. */
  isByUser: boolean;
  /**
   * Opens the popup in a new view of the same session. Call it before the handler returns, and show
   * the view in the opener's window. Otherwise the popup is discarded, and makes no request.
   */
  open(options: PopupOptions): View;
}

export interface Shortcut {
  /** As in menus, for example `CmdOrCtrl+Shift+R`. */
  accelerator: string;
  run(): void;
}

export interface PrintOptions {
  /** On by default. */
  printBackground?: boolean;
  landscape?: boolean;
  /** A4 by default. */
  pageSize?: 'A4' | 'Letter';
  margins?: 'default' | 'none' | 'minimum';
  /** 1 is 100 %. */
  scale?: number;
}

export interface ConsoleLine {
  level: 'debug' | 'info' | 'warn' | 'error';
  text: string;
  source: string;
  line: number;
}

export interface KeyInput {
  type: 'keyDown' | 'keyUp';
  key: string;
  code: string;
  meta: boolean;
  alt: boolean;
  control: boolean;
  shift: boolean;
}

export interface ContextMenuRequest {
  x: number;
  y: number;
  selectedText: string;
  linkUrl?: string;
  imageUrl?: string;
  isEditable: boolean;
  can: { cut: boolean; copy: boolean; paste: boolean; selectAll: boolean };
}

export interface PageDialog {
  type: 'alert' | 'confirm' | 'prompt';
  message: string;
  defaultPrompt?: string;
}

export interface DialogAnswer {
  accept: boolean;
  promptText?: string | undefined;
}

export interface RunOptions {
  /** As if the user had just clicked. */
  asUser?: boolean;
  /** Fails in a document that `Page.confine` has not confined. */
  isConfined?: boolean;
  /** Fails with "Possible side-effect" before the script changes or sends anything. */
  onlyReads?: boolean;
}

export interface Page extends Listens<PageEvents> {
  /** Positive, and never used again. */
  readonly id: number;
  readonly isDestroyed: boolean;
  readonly session: Session;
  readonly url: string;
  readonly title: string;
  readonly isLoading: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly frames: readonly Frame[];
  /** The dialog that blocks the page until somebody answers it. */
  readonly openDialog: PageDialog | undefined;

  /** Resolves when the page has loaded, rejects with `LOAD_FAILED: …`. */
  load(url: string): Promise<void>;
  /** Loads this HTML as a data URL. */
  loadHtml(html: string): Promise<void>;
  reload(options?: { ignoreCache?: boolean }): Promise<void>;
  /**
   * What the user has typed and scrolled to, for a page that is about to go. Dismisses its dialogs.
   * Undefined if the page doesn't answer.
   */
  readState(): Promise<PageState | undefined>;
  /** What the user types from here on waits for the next page. Await it before `readState`. */
  holdKeys(): Promise<void>;
  /** The same for a frame with this address, if the user types there. It waits for `continueInFrame`. */
  holdKeysOfFrame(address: string): Promise<void>;
  /** `continueTyping` gets what the user has typed meanwhile. It answers false if it has no field for it. */
  continueInFrame(
    address: string,
    continueTyping: (text: string) => Promise<boolean>,
  ): Promise<void>;
  /** The next load brings this state back, if it has the same address. */
  restoreState(state: PageState): void;
  stop(): void;
  goBack(): void;
  goForward(): void;

  /** Runs a script in the page's own world and waits for its value, also for a promised one. */
  run<T = unknown>(script: string, options?: RunOptions): Promise<T>;
  insertCss(css: string): Promise<void>;
  insertText(text: string): Promise<void>;
  /** Trusted input, as from the user. See `withFocus`. */
  sendInput(input: SyntheticInput): Promise<void>;

  /** Sends to the top frame; false if it has no bridge. */
  send(channel: string, payload: unknown): boolean;
  sendToAllFrames(channel: string, payload: unknown): void;

  /** 1 is 100 %. */
  readonly zoomFactor: number;
  setZoomFactor(factor: number): Promise<void>;
  setMuted(isMuted: boolean): void;
  /** Whether it is playing sound, muted or not. */
  readonly isAudible: boolean;
  /** Whether the keyboard is in one of its frames. */
  readonly hasFocus: boolean;
  focus(): void;
  /**
   * Runs `sendInput` with the keyboard focus in this page, then gives the focus back. Wrap synthetic
   * clicks and keys in it: keys go to whichever page has the focus, and a click takes it. Calls in
   * one window run one at a time. A hidden view must be parked first.
   */
  withFocus<T>(sendInput: () => Promise<T>): Promise<T>;
  /**
   * Runs a step of an agent, which may focus other fields. If the user was typing in this page, what the
   * user types from then on still goes to the same field. The step must not send real keys.
   */
  besideUser<T>(step: () => Promise<T>): Promise<T>;
  /**
   * Call it before each step of an agent that may enter something. If it uses a form that the user has left
   * half filled in, the user's text makes room, and comes back when the page has taken the entry.
   */
  lendForms(): Promise<void>;
  /** Names who asks above the page's dialogs. Pages from the web are named by their address. */
  nameDialogs(findOwner: () => string | Promise<string>): void;
  /** Answers the open dialog; a message box for it closes. */
  answerDialog(answer: DialogAnswer): Promise<void>;
  /**
   * Dismisses the page's `alert`, `confirm`, `prompt` and file dialogs unseen, until the result is
   * called.
   */
  dismissDialogs(onDismissed: (message: string) => void): Remove;
  /**
   * Leaves the page's dialogs open and unseen, for a debugger to answer. One that is still open
   * when the result is called is then handled as usual.
   */
  holdDialogs(): Remove;
  /** Keys that act while the page has the focus. They win over the menu's; the page never sees them. */
  setShortcuts(shortcuts: readonly Shortcut[]): void;
  /**
   * Shuts out the user's pointer, keys and shortcuts until the result is called. Synthetic clicks
   * and `insertText` still arrive; synthetic keys do not.
   */
  lockInput(): Remove;

  /**
   * Polls the page, and emits `unresponsive` once it has not answered for `timeoutMs`, `responsive`
   * when it answers again. Time spent in a dialog or with developer tools open does not count.
   */
  watchForHangs(timeoutMs: number): Remove;
  /** The process of the top frame; also while it hangs. Undefined after a crash or a hang during load. */
  process(): Promise<PageProcess | undefined>;

  /** A screenshot of the page or a part of it, in CSS pixels. */
  capture(options?: CaptureOptions): Promise<Uint8Array>;
  /** Prints a static copy of the page, so canvases and videos stay empty. */
  printToPdf(options?: PrintOptions): Promise<Uint8Array>;
  repaint(): void;

  openDevTools(): void;
  closeDevTools(): void;
  readonly isDevToolsOpen: boolean;
  readonly debugger: PageDebugger;

  /**
   * Vets navigation that the page itself starts, and each redirect. By default all is allowed. A request
   * waits for the decision. For a blob URL, which makes none, only a refusal at once counts.
   */
  decideNavigation(decide: NavigationDecision): void;
  /**
   * Vets what the page's scripts and frames send by any method but GET. While there is a decision, all of
   * their requests take a detour, so end it by passing none.
   */
  decideSubmissions(decide: NavigationDecision | undefined): void;
  /**
   * Lets the document that is open now, and all that it adds, connect only to what the content policy
   * names. `onRefused` is called once, when it has tried something else. Loading the page ends this.
   */
  confine(policy: string, onRefused: () => void): Promise<void>;
  readonly isConfined: boolean;
  /** Receives the page's requests to open windows, which are never opened automatically. */
  handlePopup(handler: (popup: PopupRequest) => void): void;
  /** Ends the page's process: for tests and for pages that hang. */
  crash(): Promise<void>;
  destroy(): void;
}

/** Points are in CSS pixels of the page. A key is named as in `KeyboardEvent.key`. */
export type SyntheticInput =
  | { type: 'click'; x: number; y: number }
  | { type: 'wheel'; x: number; y: number; deltaX: number; deltaY: number }
  | { type: 'key'; key: string };

export type PageProcess = Pick<ProcessInfo, 'pid' | 'memoryBytes'>;

export interface CaptureOptions {
  area?: Rectangle;
  format?: 'png' | 'jpeg';
  quality?: number;
  /** Scales down to this width, never up. */
  maxWidth?: number;
}

/** One document in a page. A navigation ends it and brings a new one. */
export interface Frame {
  readonly id: string;
  readonly page: Page;
  readonly isTop: boolean;
  readonly url: string;
  /** See `Page.confine`. What a document sends as it is unloaded still counts as its own. */
  readonly isConfined: boolean;
  isAlive(): boolean;
  send(channel: string, payload: unknown): boolean;
  /**
   * A listener that is added too late is called soon after. Handlers load on first use, so a message
   * may outlive its frame.
   */
  onGone(listener: () => void): Remove;
}

export interface MessageReceiver {
  /** A throw reaches the page as a rejection with the same message. */
  call(frame: Frame, channel: string, args: readonly unknown[]): unknown;
  send(frame: Frame, channel: string, args: readonly unknown[]): void;
}

/** The page's debugger: one attachment at a time, whoever made it. */
export interface PageDebugger
  extends Listens<{ message: { method: string; params: unknown }; detached: string }> {
  readonly isAttached: boolean;
  /** Fails with `DEBUGGER_BUSY` while attached. */
  attach(protocolVersion?: string): Promise<void>;
  detach(): Promise<void>;
  send<T = unknown>(method: string, params?: object): Promise<T>;
}

// ---- Sessions ----

/** The request's `referer` is the asking page's custom-scheme URL, if it has one. */
export type SchemeHandler = (request: Request, session: Session) => Response | Promise<Response>;

export type RequestFilter = (request: { method: string; url: string }) => boolean;

/** What pages of one partition share: storage, cookies, permissions, cache. */
export interface Session {
  readonly partition: string;
  readonly userAgent: string;
  /** Replaces an earlier handler of the scheme. */
  handleScheme(scheme: string, handler: SchemeHandler): void;
  /** Without one every request is refused. */
  handlePermissions(handler: (ask: PermissionRequest) => boolean | Promise<boolean>): void;
  /**
   * Vets every request to an outside address, for pages that are created afterwards. It does not see
   * WebSockets, WebRTC, or the requests of shared and service workers.
   */
  filterRequests(allows: RequestFilter): void;
  /** The handler returns the destination path, or undefined to cancel. The default is to cancel. */
  handleDownloads(
    handler: (download: Download) => string | undefined | Promise<string | undefined>,
  ): void;
  /** `acceptLanguages` is an Accept-Language value. The browser sets the weights by position. */
  setUserAgent(userAgent: string, acceptLanguages?: string): void;
  readonly cookies: Cookies;
  /** In PAC syntax: `DIRECT` or `PROXY host:port`. From the proxy variables, else the system. */
  resolveProxy(url: string): Promise<string>;
  clearData(): Promise<void>;
}

export interface PermissionRequest {
  page: Page;
  /** For example `media` (camera or microphone), `geolocation`, `clipboard-read`, `clipboard-write`. */
  permission: string;
  /** The page's address, or the origin of the sub-frame that asks if that differs. */
  url: string;
  /** For `media`: what a grant may open, which is all that the page's permissions policy allows. */
  devices?: readonly MediaDevice[];
}

export type MediaDevice = 'camera' | 'microphone' | 'display-capture';

export interface DownloadEvents {
  progress: { receivedBytes: number; totalBytes: number };
  done: { state: 'completed' | 'cancelled' | 'failed'; path?: string };
}

export interface Download extends Listens<DownloadEvents> {
  readonly page: Page | undefined;
  readonly url: string;
  readonly suggestedName: string;
  cancel(): void;
}

export interface Cookie {
  name: string;
  value: string;
  domain: string;
  path: string;
  isSecure?: boolean;
  isHttpOnly?: boolean;
  sameSite?: 'strict' | 'lax' | 'none';
  /** Seconds since the epoch; absent for a cookie that ends with the program. */
  expires?: number;
}

/** Lasting cookies are written to disk within about 30 seconds, and by `quit`. */
export interface Cookies {
  get(url?: string): Promise<Cookie[]>;
  set(cookie: Cookie): Promise<void>;
  remove(name: string, url: string): Promise<void>;
}

// ---- Menus, dialogs and what else the system offers ----

export type MenuRole =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit'
  | 'close'
  | 'minimize'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'reload'
  | 'toggleDevTools';

export interface MenuItem {
  type?: 'normal' | 'separator' | 'checkbox' | 'radio';
  /** A role supplies a label and an action. Roles that the platform lacks are omitted. */
  role?: MenuRole;
  label?: string;
  /** For example `CmdOrCtrl+Shift+=`. Works also for invisible items of the application menu. */
  accelerator?: string;
  isEnabled?: boolean;
  isVisible?: boolean;
  isChecked?: boolean;
  items?: readonly MenuItem[];
  click?: (window: DesktopWindow | undefined) => void;
}

/** Of the user, in whichever page. */
export interface Typing {
  /** The last key, by `performance.now()`. */
  readonly lastAt: number;
  /** The page that got it. */
  readonly page: Page | undefined;
  /**
   * Whether the user has typed within this time and is likely to go on: it was just now, or the keyboard
   * is still in an unfinished text.
   */
  isWriting(withinMs: number): boolean;
  /**
   * Whether a dialog of this page answers what the user did last, a click or shortcut there. Only such a
   * dialog may take the keyboard. One question for each dialog: an act has one answer.
   */
  takeAct(page: Page | undefined): boolean;
}

export interface DialogRequest {
  /**
   * The page that shows the dialog in answer to a click or shortcut of the user, which then has the
   * keyboard. Any other dialog opens beside the user's typing, and waits for a click or F6.
   */
  askedBy?: Page | undefined;
}

export interface Dialogs {
  /** Over the window, or over the focused one. Aborting the signal cancels it. */
  message(
    options: MessageBoxOptions,
    over?: DesktopWindow,
    signal?: AbortSignal,
  ): Promise<MessageBoxAnswer>;
  /** Returns an empty list when cancelled. */
  open(options: OpenDialogOptions, over?: DesktopWindow): Promise<string[]>;
  save(options: SaveDialogOptions, over?: DesktopWindow): Promise<string | undefined>;
  /**
   * Call it when a page shows a dialog that nobody has asked for, and the result once that has closed. F6
   * then calls `enter`, which must give the dialog the keyboard.
   */
  wait(enter: () => void): Remove;
}

export type MessageBoxOptions = MessageBoxContent &
  (
    | { /** `OK` when absent. */ buttons?: readonly [string]; cancelButton?: number }
    | {
        buttons: readonly string[];
        /** For Escape, and for a box that closes unanswered with its window. */
        cancelButton: number;
      }
  );

interface MessageBoxContent extends DialogRequest {
  type?: 'info' | 'question' | 'warning' | 'error';
  message: string;
  detail?: string;
  /** A data URL, shown 256 pixels wide below the text. */
  image?: string;
  defaultButton?: number;
  checkbox?: { label: string; isChecked?: boolean };
}

export interface MessageBoxAnswer {
  button: number;
  isChecked: boolean;
  /** The box was closed with its window or by its signal, and `button` is the cancel button. */
  isUnanswered?: boolean;
}

export interface FileFilter {
  name: string;
  /** Without dots; `*` matches every file. */
  extensions: readonly string[];
}

export interface OpenDialogOptions extends DialogRequest {
  title?: string;
  /** Who asks, before the title. */
  source?: string | undefined;
  /** On the button that confirms the choice; `Open` when absent. */
  acceptLabel?: string;
  defaultPath?: string;
  kind?: 'file' | 'files' | 'folder';
  filters?: readonly FileFilter[];
}

export interface SaveDialogOptions extends DialogRequest {
  title?: string;
  /** An absolute path or just a file name. */
  defaultPath?: string;
  filters?: readonly FileFilter[];
}

export interface Clipboard {
  readText(): Promise<string>;
  /** Programs that know formatting take `html` instead. */
  writeText(text: string, html?: string): Promise<void>;
  /** PNG, or undefined when the clipboard holds no image. */
  readImage(): Promise<Uint8Array | undefined>;
  writeImage(png: Uint8Array): Promise<void>;
}

export interface BluetoothPeripheral {
  deviceId: string;
  name: string;
}

export type BluetoothStep =
  | 'connect'
  | 'disconnect'
  | 'release'
  | 'getPrimaryService'
  | 'read'
  | 'write'
  | 'startNotifications'
  | 'stopNotifications';

export interface BluetoothEvents {
  'device-event': { event: 'notify' | 'disconnect'; deviceId: string; data?: number[] };
}

/** Needs an open window. `options` are those of Web Bluetooth's `requestDevice`. */
export interface Bluetooth extends Listens<BluetoothEvents> {
  /** Reports the growing list of devices until the signal aborts. The browser's chooser shows meanwhile. */
  scan(
    options: object,
    onFound: (devices: BluetoothPeripheral[]) => void,
    signal: AbortSignal,
  ): Promise<void>;
  /** Makes a scanned device, with the services in `options`, usable by `run`. Returns its name. */
  select(deviceId: string, options: object): Promise<string>;
  /** `args`: `deviceId`, and as needed `serviceUUID`, `charUUID`, `data` and `withResponse`. */
  run(step: BluetoothStep, args: object): Promise<unknown>;
}

export interface NotificationOptions {
  title: string;
  body?: string;
  onClick?: () => void;
}

/** Colours of what the runtime itself draws: title strip, menus, message boxes. */
export interface Theme {
  mode: 'light' | 'dark';
  surface?: string;
  raisedSurface?: string;
  border?: string;
  text?: string;
  mutedText?: string;
  accent?: string;
  accentText?: string;
}
