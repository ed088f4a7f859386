// What the main process tells the page that draws one window, and what it hears back.
import type { Rectangle } from '../interface.ts';

export interface PlacedView {
  /** `all` fills the stage whatever its size. */
  bounds?: Rectangle | 'all';
  isVisible?: boolean;
  /** Position among the views; the window's own page is the lowest. */
  layer?: number;
  background?: string;
}

export type Command =
  | { do: 'add-view'; id: number; partition: string; address: string; place: PlacedView }
  | { do: 'place-view'; id: number; place: PlacedView }
  | { do: 'remove-view'; id: number }
  | { do: 'focus-view'; id: number }
  | { do: 'zoom'; id: number; factor: number }
  | { do: 'mute'; id: number; isMuted: boolean }
  | { do: 'answer-permission'; request: number; isAllowed: boolean };

export type Notice =
  | { tell: 'focus'; isFocused: boolean }
  | { tell: 'resized'; width: number; height: number }
  | { tell: 'popup'; id: number; url: string; features: string }
  | { tell: 'permission'; id: number; request: number; permission: string; url: string }
  | { tell: 'console'; id: number; level: number; text: string; source: string; line: number }
  | { tell: 'unresponsive' | 'responsive'; id: number }
  | { tell: 'gone'; id: number; reason: string };
