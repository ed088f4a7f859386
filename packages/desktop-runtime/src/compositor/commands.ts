// Commands from the main process to a window's compositor page, and the notices sent back.
import type { KeyInput, MessageBoxOptions, Rectangle, Theme } from '../interface.ts';
import type { FileDialogOptions, FolderListing } from './file-dialog.ts';
import type { Texts } from './texts.ts';

export interface Placement {
  /** `all` fills the stage whatever its size. */
  bounds: Rectangle | 'all';
  /** A parked view renders behind the window's page; a hidden one does not render. */
  state: 'shown' | 'parked' | 'hidden';
  /** Stacking order; the window's own page is normally 0. */
  layer: number;
  background?: string;
  clipPath?: string;
  /** A parked view that is not inert. */
  isInteractive?: boolean;
  /** The user's pointer does not reach the view. */
  isLocked?: boolean;
  caption?: string;
}

export interface NewView {
  id: number;
  partition: string;
  address: string;
  /** Shows this pending popup instead of loading `address`. */
  popupId?: number;
}

/** A menu entry as rendered; its id is reported when it is chosen. */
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

/** A key and its modifiers, named as in keyboard events. */
export interface Accelerator {
  id: number;
  key: string;
  control: boolean;
  alt: boolean;
  shift: boolean;
  meta: boolean;
}

/** A key that was pressed for a page before the page could get it. */
export type StrayKey = Pick<
  KeyboardEvent,
  'key' | 'code' | 'keyCode' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'
>;

/** A mouse button that was pressed or released, in the terms of `Input.dispatchMouseEvent`. */
export interface StrayPress {
  type: 'mousePressed' | 'mouseReleased';
  x: number;
  y: number;
  button: 'left' | 'middle' | 'right';
  clickCount: number;
}

export interface KeyRules {
  accelerators: Accelerator[];
  /** Every key is swallowed. */
  isLocked?: boolean;
}

export type Command =
  | { do: 'add-view'; view: NewView; placement: Placement }
  | { do: 'discard-popup'; popupId: number }
  | { do: 'place-view'; id: number; placement: Placement }
  | { do: 'remove-view'; id: number }
  | { do: 'focus-view'; id: number }
  | { do: 'note-focus'; id: number }
  | { do: 'note-click'; id: number }
  | { do: 'hold-keys'; id: number }
  | { do: 'end-hold'; id: number }
  | { do: 'count-keys'; id: number }
  | { do: 'take-keys'; id: number }
  | { do: 'return-keys'; id: number; keys: StrayKey[] }
  | { do: 'note-paint'; id: number }
  | { do: 'borrow-focus'; id: number }
  | { do: 'return-focus' }
  | { do: 'give-up-focus' }
  | { do: 'reload'; id: number }
  | { do: 'zoom'; id: number; factor: number }
  | { do: 'mute'; id: number; isMuted: boolean }
  | { do: 'answer-permission'; request: number; isAllowed: boolean }
  | { do: 'title'; text: string; hasStrip: boolean }
  | { do: 'theme'; theme: Required<Theme> }
  | { do: 'texts'; texts: Texts }
  | { do: 'menu-bar'; menus: ShownMenu[]; accelerators: Accelerator[] }
  | { do: 'open-menu-bar'; index: number }
  | { do: 'open-menu'; request: number; items: ShownItem[]; x: number; y: number }
  /** `isAsked`: it answers a click or key of the user, and takes the keyboard. */
  | { do: 'message-box'; request: number; options: MessageBoxOptions; isAsked: boolean }
  | {
      do: 'page-dialog';
      request: number;
      /** The view that the dialog belongs to, and covers. */
      id: number;
      /** Who is asking: a site's address or an app's name. */
      source: string;
      type: 'alert' | 'confirm' | 'prompt';
      message: string;
      defaultPrompt: string;
      offersBlock: boolean;
      isAsked: boolean;
    }
  /** Gives the keyboard to a dialog that opened without being asked for. */
  | { do: 'enter-dialog'; request: number }
  | { do: 'close-dialog'; request: number }
  | { do: 'file-dialog'; request: number; options: FileDialogOptions; isAsked: boolean }
  | { do: 'notify'; request: number; title: string; body?: string }
  | { do: 'show-folder'; reading: number; listing: FolderListing }
  | { do: 'drag-areas'; areas: readonly Rectangle[] }
  | { do: 'move-window'; bounds: Rectangle };

export type Notice =
  | { type: 'focus'; isFocused: boolean }
  | { type: 'resized'; width: number; height: number; buttons?: Rectangle }
  | { type: 'popup'; id: number; popupId: number; url: string; features: string }
  | { type: 'close-requested'; id: number }
  /** The page is to get the keyboard, and the keys that wait for it. */
  | { type: 'keyboard'; id: number }
  /** A press on the page that the browser has delivered to the compositor. */
  | { type: 'stray-press'; id: number; press: StrayPress }
  | { type: 'permission'; id: number; request: number; permission: string; url: string }
  | { type: 'audio'; id: number; isAudible: boolean }
  | { type: 'console'; id: number; level: number; text: string; source: string; line: number }
  | { type: 'load-aborted'; id: number; url: string; reason: string; isTopFrame: boolean }
  /** The element's first navigation is under way, or finished if it is to `about:blank`. */
  | { type: 'started'; id: number }
  | { type: 'gone'; id: number; reason: string }
  /** `request` 0 is the menu bar; without an item the menu has closed. */
  | { type: 'menu'; request: number; item?: number; focusedView?: number }
  | { type: 'message-box'; request: number; button: number; isChecked: boolean; text: string }
  | { type: 'file-dialog'; request: number; paths: string[] }
  | { type: 'notification'; request: number; isClicked: boolean }
  | { type: 'system-theme'; mode: 'light' | 'dark' }
  | { type: 'read-folder'; reading: number; path: string; base: string }
  | { type: 'key'; input: KeyInput }
  | { type: 'accelerator'; accelerator: number };
