import type { Placement } from './compositor/commands.ts';
import type { Compositor } from './compositor/compositor.ts';
import type { Rectangle, View } from './interface.ts';
import type { DesktopPage } from './page.ts';
import type { Window } from './window.ts';

export class DesktopView implements View {
  readonly page: DesktopPage;
  window: Window | undefined;
  bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  isVisible = true;
  #compositor: Compositor;
  #background: string | undefined;
  /** Draws although nobody sees it. */
  #isBehind = false;

  constructor(page: DesktopPage, compositor: Compositor, background: string | undefined) {
    this.page = page;
    this.#compositor = compositor;
    this.#background = background;
    // The caller may name the first address and the place right after this call.
    queueMicrotask(() => page.begin(this.#compositor, () => this.#place()));
    page.once('destroyed', () => this.window?.removeView(this));
  }

  /** Everything about its place, for an element that is new. */
  #place(): Placement {
    return {
      bounds: this.bounds,
      isVisible: this.#isBehind || (this.window !== undefined && this.isVisible),
      layer: this.#isBehind ? -1 : (this.window?.views.indexOf(this) ?? 0) + 1,
      background: this.#background,
    };
  }

  /** After a change of windows or of the order in one. */
  updatePlacement(): void {
    const compositor = this.window?.compositor ?? this.#compositor;
    const isMoved = compositor !== this.#compositor;
    this.#compositor = compositor;
    if (isMoved) this.page.moveTo(compositor, () => this.#place());
    else this.#tell(this.#place());
  }

  coverBehind(bounds: Rectangle): void {
    this.#isBehind = true;
    this.bounds = bounds;
  }

  setBounds(bounds: Rectangle): void {
    this.bounds = bounds;
    this.#tell({ bounds });
  }

  setVisible(isVisible: boolean): void {
    this.isVisible = isVisible;
    this.#tell({ isVisible: this.window !== undefined && isVisible });
  }

  setBackground(colour: string): void {
    this.#background = colour;
    this.#tell({ background: colour });
  }

  destroy(): void {
    this.window?.removeView(this);
    this.page.destroy();
  }

  #tell(place: Placement): void {
    this.#compositor.run({ do: 'place-view', id: this.page.id, place });
  }
}
