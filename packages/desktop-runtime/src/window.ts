import type { Params, ProtocolSession } from './browser/protocol.ts';
import type { Compositor } from './compositor/compositor.ts';
import type {
  DesktopWindow,
  MenuItem,
  Rectangle,
  View,
  WindowEvents,
  WindowOptions,
} from './interface.ts';
import { Listeners } from './listeners.ts';
import type { DesktopPage } from './page.ts';
import type { PlacedPage } from './view.ts';

export class Window extends Listeners<WindowEvents> implements DesktopWindow {
  readonly id: number;
  readonly page: DesktopPage;
  readonly compositor: Compositor;
  views: PlacedPage[] = [];
  bounds: Rectangle;
  contentSize = { width: 0, height: 0 };
  buttonArea: Rectangle | undefined;
  isDestroyed = false;
  isFocused = false;
  isMaximized = false;
  isMinimized = false;
  #browser: ProtocolSession | undefined;
  #windowId = Promise.withResolvers<number>();

  constructor(compositor: Compositor, page: DesktopPage, options: WindowOptions) {
    super();
    this.id = compositor.windowId;
    this.compositor = compositor;
    this.page = page;
    this.bounds = { x: 0, y: 0, width: 1280, height: 800, ...options.bounds };
    this.#windowId.promise.catch(() => {});
    compositor.on('notice', (notice) => {
      if (notice.tell === 'resized') {
        this.contentSize = { width: notice.width, height: notice.height };
        this.#readBounds();
      } else if (notice.tell === 'focus' && notice.isFocused !== this.isFocused) {
        this.isFocused = notice.isFocused;
        this.emit(notice.isFocused ? 'focus' : 'blur', undefined);
      }
    });
    compositor.on('closed', () => {
      this.isDestroyed = true;
      this.#windowId.reject(new Error('WINDOW_CLOSED: the window is gone'));
      for (const view of this.views) view.page.forget();
      this.page.forget();
      this.emit('closed', undefined);
    });
  }

  /** Called when the window is on the screen. */
  async opened(browser: ProtocolSession, targetId: string): Promise<void> {
    this.#browser = browser;
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
    this.#windowId.resolve(windowId);
  }

  addView(view: View): void {
    const placed = view as PlacedPage;
    placed.window?.removeView(placed);
    placed.window = this;
    this.views.push(placed);
    this.#placeAll();
  }

  removeView(view: View): void {
    this.views = this.views.filter((other) => other !== view);
    (view as PlacedPage).window = undefined;
    (view as PlacedPage).setVisible(view.isVisible);
    this.#placeAll();
  }

  #placeAll(): void {
    for (const view of this.views) {
      this.compositor.run({ do: 'place-view', id: view.page.id, place: view.place() });
    }
  }

  setTitle(_title: string): void {}

  async setBounds(bounds: Partial<Rectangle>): Promise<void> {
    const { x, y, width, height } = bounds;
    await this.#setWindow({ left: x, top: y, width, height });
    this.bounds = { ...this.bounds, ...bounds };
  }

  async show(): Promise<void> {
    await this.restore();
  }
  async hide(): Promise<void> {
    await this.minimize();
  }
  async focus(): Promise<void> {
    this.page.focus();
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
    if (this.isDestroyed || this.ask('close')) return;
    await this.destroy();
  }

  async destroy(): Promise<void> {
    if (this.isDestroyed) return;
    const closed = new Promise<void>((resolve) => this.once('closed', () => resolve()));
    await this.#browser?.send('Target.closeTarget', {
      targetId: this.compositor.targetId,
    });
    await closed;
  }

  setDragAreas(_areas: readonly Rectangle[]): void {}
  async popUpMenu(_items: readonly MenuItem[], _at?: { x: number; y: number }): Promise<void> {}

  async #setWindow(bounds: Params): Promise<void> {
    const windowId = await this.#windowId.promise;
    await this.#browser?.send('Browser.setWindowBounds', { windowId, bounds });
  }

  async #readBounds(): Promise<void> {
    const windowId = await this.#windowId.promise.catch(() => undefined);
    if (windowId === undefined) return;
    const answer = await this.#browser
      ?.send('Browser.getWindowBounds', { windowId })
      .catch(() => undefined);
    if (!answer) return;
    const { left: x, top: y, width, height, windowState } = answer.bounds;
    this.isMaximized = windowState === 'maximized';
    this.isMinimized = windowState === 'minimized';
    this.bounds = { x, y, width, height };
    this.emit('bounds-changed', this.bounds);
  }
}
