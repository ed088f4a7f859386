import type { ShownItem, ShownMenu } from './commands.ts';

interface Menus {
  setBar(menus: ShownMenu[]): void;
  openBar(index: number): void;
  open(request: number, items: ShownItem[], x: number, y: number): void;
}

/** Renders the menu bar and pop-up menus above all views. Runs in the compositor. */
export function createMenus(
  bar: HTMLElement,
  lendKeyboard: () => (fallback?: HTMLElement) => void,
  notify: (request: number, item?: number) => void,
): Menus {
  let request = 0;
  let barButton: HTMLElement | undefined;
  let returnKeyboard: ((fallback?: HTMLElement) => void) | undefined;
  /** The open menu and its open submenus, the innermost last. */
  let open: HTMLElement[] = [];

  const cover = document.createElement('div');
  cover.className = 'cover';
  cover.hidden = true;
  cover.addEventListener('pointerdown', (event) => {
    if (event.target !== cover) return;
    // Otherwise the click would take the keyboard from the view that has just got it back.
    event.preventDefault();
    close();
  });
  cover.addEventListener('contextmenu', (event) => event.preventDefault());
  document.body.append(cover);

  function element(className: string, text = ''): HTMLElement {
    const made = document.createElement('div');
    made.className = className;
    made.textContent = text;
    return made;
  }

  function buildMenu(items: ShownItem[]): HTMLElement {
    const menu = element('menu');
    menu.setAttribute('role', 'menu');
    menu.tabIndex = -1;
    for (const item of items) menu.append(buildItem(item));
    return menu;
  }

  function buildItem(item: ShownItem): HTMLElement {
    if (item.kind === 'separator') {
      const line = element('separator');
      line.setAttribute('role', 'separator');
      return line;
    }
    const entry = element('entry');
    entry.setAttribute('role', item.mark ? 'menuitemcheckbox' : 'menuitem');
    if (item.mark) entry.ariaChecked = 'true';
    entry.tabIndex = -1;
    const mark = element('mark', { check: '✓', dot: '•', none: '' }[item.mark ?? 'none']);
    entry.append(mark, element('label', item.label), element('keys', item.keys));
    if (!item.isEnabled) {
      entry.ariaDisabled = 'true';
      return entry;
    }
    if (item.items) {
      const { items } = item;
      entry.ariaHasPopup = 'menu';
      entry.append(element('arrow', '›'));
      entry.addEventListener('open-submenu', () => openSubmenu(entry, items));
    }
    const choose = () => {
      if (item.items) entry.dispatchEvent(new Event('open-submenu'));
      else close(item.id);
    };
    entry.addEventListener('click', choose);
    entry.addEventListener('choose', choose);
    entry.addEventListener('pointerenter', () => {
      closeBelow(entry.parentElement as HTMLElement);
      entry.focus();
      if (item.items) entry.dispatchEvent(new Event('open-submenu'));
    });
    return entry;
  }

  function show(menu: HTMLElement, x: number, y: number, flipX = x): void {
    cover.hidden = false;
    cover.append(menu);
    const { width, height } = menu.getBoundingClientRect();
    const left = x + width > innerWidth - 4 ? flipX - width : x;
    menu.style.left = `${Math.max(4, left)}px`;
    menu.style.top = `${Math.max(4, Math.min(y, innerHeight - height - 4))}px`;
    open.push(menu);
    menu.focus();
  }

  function openSubmenu(entry: HTMLElement, items: ShownItem[]): void {
    closeBelow(entry.parentElement as HTMLElement);
    const { left, right, top } = entry.getBoundingClientRect();
    entry.ariaExpanded = 'true';
    show(buildMenu(items), right - 2, top - 5, left + 2);
  }

  function closeBelow(menu: HTMLElement): void {
    while (open.length > 0 && open.at(-1) !== menu) {
      open.pop()?.remove();
      for (const entry of open.at(-1)?.children ?? []) entry.ariaExpanded = null;
    }
  }

  function begin(): void {
    for (const menu of open) menu.remove();
    open = [];
    returnKeyboard ??= lendKeyboard();
    barButton?.removeAttribute('aria-expanded');
    barButton = undefined;
  }

  function close(item?: number): void {
    begin();
    cover.hidden = true;
    // Restore the focus first, so that Copy finds the page's selection.
    returnKeyboard?.();
    returnKeyboard = undefined;
    notify(request, item);
  }

  function openFromBar(button: HTMLElement, items: ShownItem[]): void {
    begin();
    request = 0;
    barButton = button;
    button.ariaExpanded = 'true';
    const { left, bottom } = button.getBoundingClientRect();
    show(buildMenu(items), left, bottom + 2);
  }

  function stepInBar(step: number): void {
    const buttons = [...bar.children] as HTMLElement[];
    const index = buttons.indexOf(barButton as HTMLElement);
    if (index < 0) return;
    buttons[(index + step + buttons.length) % buttons.length]?.dispatchEvent(new Event('open'));
    step && focusEntry(1);
  }

  /** Focuses the next entry that can be chosen. */
  function focusEntry(step: number, letter?: string): void {
    const entries = [...(open.at(-1)?.children ?? [])].filter(
      (entry) =>
        entry.className === 'entry' &&
        !entry.ariaDisabled &&
        (!letter || entry.children[1]?.textContent?.toLowerCase().startsWith(letter)),
    ) as HTMLElement[];
    const index = entries.indexOf(document.activeElement as HTMLElement);
    const next = index < 0 && step < 0 ? -1 : (index + step) % entries.length;
    entries.at(next)?.focus();
  }

  cover.addEventListener('keydown', (event) => {
    const active = document.activeElement as HTMLElement;
    switch (event.key) {
      case 'ArrowDown':
        focusEntry(1);
        break;
      case 'ArrowUp':
        focusEntry(-1);
        break;
      case 'ArrowRight':
        if (active.ariaHasPopup) {
          active.dispatchEvent(new Event('open-submenu'));
          focusEntry(1);
        } else stepInBar(1);
        break;
      case 'ArrowLeft':
        if (open.length > 1) {
          open.pop()?.remove();
          const parent = [...(open.at(-1)?.children ?? [])].find((entry) => entry.ariaExpanded);
          (parent as HTMLElement | undefined)?.focus();
        } else stepInBar(-1);
        break;
      case 'Enter':
      case ' ':
        active.dispatchEvent(new Event('choose'));
        break;
      case 'Escape':
      case 'F10':
      case 'Tab':
        close();
        break;
      default:
        if (event.key.length === 1) focusEntry(1, event.key.toLowerCase());
        return;
    }
    event.preventDefault();
  });
  // The click that opens a menu takes the focus from a view, which can report a blur on the way.
  addEventListener('blur', () =>
    setTimeout(() => {
      if (!cover.hidden && !document.hasFocus()) close();
    }, 100),
  );

  return {
    setBar(menus) {
      if (barButton) close();
      bar.replaceChildren(
        ...menus.map(({ label, items }) => {
          const button = document.createElement('button');
          button.className = 'menu-title';
          button.textContent = label;
          button.ariaHasPopup = 'menu';
          button.tabIndex = -1;
          button.addEventListener('open', () => openFromBar(button, items));
          button.addEventListener('pointerdown', (event) => {
            event.preventDefault();
            if (barButton === button) close();
            else openFromBar(button, items);
          });
          // The backdrop does not cover the title strip, so hovering switches between open menus.
          button.addEventListener('pointerenter', () => {
            if (barButton && barButton !== button) openFromBar(button, items);
          });
          return button;
        }),
      );
    },
    openBar(index) {
      bar.children[index]?.dispatchEvent(new Event('open'));
      focusEntry(1);
    },
    open(next, items, x, y) {
      begin();
      request = next;
      show(buildMenu(items), x, y);
    },
  };
}
