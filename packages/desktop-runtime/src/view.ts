import { clipPathFor } from './clip-path.ts';
import type { Placement } from './compositor/commands.ts';
import type { Compositor } from './compositor/compositor.ts';
import type { Hole, Rectangle, Remove, View } from './interface.ts';
import type { DesktopPage } from './page.ts';
import type { Window } from './window.ts';

/** A parked view needs a size to render at, even if it was never placed. */
const DEFAULT_PARKED_BOUNDS = { x: 0, y: 0, width: 1280, height: 800 };

export class DesktopView implements View {
  readonly page: DesktopPage;
  window: Window | undefined;
  bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  isVisible = true;
  holes: readonly Hole[] = [];
  /** Holds the view's element, also while the view is attached to no window. */
  compositor: Compositor;
  #background: string | undefined;
  #caption: string | undefined;
  #parkings = new Set<{ isInteractive: boolean }>();
  #hasBegun = false;

  constructor(page: DesktopPage, compositor: Compositor, background: string | undefined) {
    this.page = page;
    this.compositor = compositor;
    this.#background = background;
    // Deferred, so that the caller can set the first URL and the window before the element exists.
    queueMicrotask(() => {
      this.#hasBegun = true;
      page.begin(this.compositor, () => this.#placement());
    });
    page.onLockChanged = () => this.updatePlacement();
    page.once('destroyed', () => this.window?.removeView(this));
  }

  #placement(): Placement {
    const layer = (this.window?.views.indexOf(this) ?? 0) + 1;
    const common = { bounds: this.bounds, layer, background: this.#background };
    if (this.window && this.isVisible) {
      const clipPath = clipPathFor(this.bounds, this.holes);
      const isLocked = this.page.isInputLocked;
      return { ...common, state: 'shown', clipPath, isLocked, caption: this.#caption };
    }
    if (this.#parkings.size === 0) return { ...common, state: 'hidden' };
    const hasSize = this.bounds.width > 0 && this.bounds.height > 0;
    const bounds = hasSize ? { ...this.bounds, x: 0, y: 0 } : DEFAULT_PARKED_BOUNDS;
    const isInteractive = this.#parkings.values().some((parking) => parking.isInteractive);
    return { ...common, state: 'parked', bounds, layer: -1, isInteractive };
  }

  updatePlacement(): void {
    this.compositor.run({ do: 'place-view', id: this.page.id, placement: this.#placement() });
  }

  moveTo(compositor: Compositor): void {
    if (compositor === this.compositor) return;
    this.compositor = compositor;
    if (this.#hasBegun) this.page.moveTo(compositor, () => this.#placement());
  }

  setBounds(bounds: Rectangle): void {
    this.bounds = bounds;
    this.updatePlacement();
  }

  setVisible(isVisible: boolean): void {
    this.isVisible = isVisible;
    this.updatePlacement();
  }

  setBackground(colour: string): void {
    this.#background = colour;
    this.updatePlacement();
  }

  setHoles(holes: readonly Hole[]): void {
    this.holes = holes;
    this.updatePlacement();
  }

  setCaption(text: string): void {
    this.#caption = text;
    this.updatePlacement();
  }

  park({ isInteractive = false } = {}): Remove {
    const parking = { isInteractive };
    this.#parkings.add(parking);
    this.updatePlacement();
    return () => {
      if (this.#parkings.delete(parking)) this.updatePlacement();
    };
  }

  destroy(): void {
    this.window?.removeView(this);
    this.page.destroy();
  }
}
