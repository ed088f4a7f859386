import type { PlacedView } from './compositor/commands.ts';
import type { Rectangle, View } from './interface.ts';
import type { DesktopPage } from './page.ts';
import type { Window } from './window.ts';

export class PlacedPage implements View {
  readonly page: DesktopPage;
  window: Window | undefined;
  bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  isVisible = true;
  #background: string | undefined;
  #tell: (place: PlacedView) => void;

  constructor(
    page: DesktopPage,
    background: string | undefined,
    tell: (place: PlacedView) => void,
  ) {
    this.page = page;
    this.#background = background;
    this.#tell = tell;
  }

  /** Everything about its place, for an element that is new. */
  place(): PlacedView {
    return {
      bounds: this.bounds,
      isVisible: this.window !== undefined && this.isVisible,
      layer: (this.window?.views.indexOf(this) ?? 0) + 1,
      background: this.#background,
    };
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
}
