// What the main process tells the page that draws one window, and what it hears back.
import type { KeyInput, MessageBoxOptions, Rectangle, Theme } from '../interface.ts';
import type { FileDialogOptions, FolderListing } from './file-dialog.ts';
import type { Words } from './words.ts';

export interface PlacedView {
  /** `all` fills the stage whatever its size. */
  bounds?: Rectangle | 'all';
  isVisible?: boolean;
  /** Position among the views; the window's own page is the lowest. */
  layer?: number;
  background?: string;
}

/** A menu entry as it is drawn; its number names it when it is chosen. */
export type ShownItem =
  | { kind: 'separator' }
  | {
      kind: 'entry';
      id: number;
      label: string;
      keys?: string;
      isEnabled: boolean;
      mark?: 'check' | 'dot';
      items?: ShownItem[];
    };

export interface ShownMenu {
  label: string;
  items: ShownItem[];
}

/** A key with its modifiers, in the words that key events use. */
export interface Accelerator {
  id: number;
  key: string;
  control: boolean;
  alt: boolean;
  shift: boolean;
  meta: boolean;
}

export type Command =
  | { do: 'add-view'; id: number; partition: string; address: string; place: PlacedView }
  | { do: 'place-view'; id: number; place: PlacedView }
  | { do: 'remove-view'; id: number }
  | { do: 'focus-view'; id: number }
  | { do: 'reload'; id: number }
  | { do: 'zoom'; id: number; factor: number }
  | { do: 'mute'; id: number; isMuted: boolean }
  | { do: 'answer-permission'; request: number; isAllowed: boolean }
  | { do: 'title'; text: string; hasStrip: boolean }
  | { do: 'theme'; theme: Required<Theme> }
  | { do: 'words'; words: Words }
  | { do: 'menu-bar'; menus: ShownMenu[]; accelerators: Accelerator[] }
  | { do: 'open-menu-bar'; index: number }
  | { do: 'open-menu'; request: number; items: ShownItem[]; x: number; y: number }
  | { do: 'message-box'; request: number; options: MessageBoxOptions }
  | { do: 'file-dialog'; request: number; options: FileDialogOptions }
  | { do: 'notify'; request: number; title: string; body?: string }
  | { do: 'show-folder'; listing: FolderListing }
  | { do: 'drag-areas'; areas: readonly Rectangle[] };

export type Notice =
  | { tell: 'focus'; isFocused: boolean }
  | { tell: 'resized'; width: number; height: number; buttons?: Rectangle }
  | { tell: 'popup'; id: number; url: string; features: string }
  | { tell: 'permission'; id: number; request: number; permission: string; url: string }
  | { tell: 'console'; id: number; level: number; text: string; source: string; line: number }
  | { tell: 'load-aborted'; id: number; url: string; reason: string }
  | { tell: 'unresponsive' | 'responsive'; id: number }
  | { tell: 'gone'; id: number; reason: string }
  /** `request` 0 is the menu bar; without an item the menu has closed. */
  | { tell: 'menu'; request: number; item?: number; focusedView?: number }
  | { tell: 'message-box'; request: number; button: number; isChecked: boolean }
  | { tell: 'file-dialog'; request: number; paths: string[] }
  | { tell: 'notification'; request: number; isClicked: boolean }
  | { tell: 'system-theme'; mode: 'light' | 'dark' }
  | { tell: 'read-folder'; path: string }
  | { tell: 'key'; input: KeyInput }
  | { tell: 'accelerator'; accelerator: number };
