// The "about" card that the toolbar shows inside an app's own page.

interface AboutCard {
  appId: string;
  name: string;
  version: string;
  author: string;
  description: string;
  summary: string;
  highlights: string[];
  color: string;
  /** The app's icon as an image address; without one the tile is plain. */
  iconUrl?: string | undefined;
  highlightsText: string;
  closeText: string;
  colors: { background: string; text: string; mutedText: string };
}

/** Shows the card, or removes it when it is already shown. */
export const buildAboutCardJS = (card: AboutCard) =>
  `(${toggleAboutCard})(${JSON.stringify(card)})`;

export const CLOSE_ABOUT_CARD_JS = "document.getElementById('__qv_host_info_overlay__')?.click()";

function toggleAboutCard(about: AboutCard): void {
  const shown = document.getElementById('__qv_host_info_overlay__');
  if (shown) {
    shown.click();
    return;
  }
  // Manifest values only ever become text nodes or single style properties, never markup.
  const add = (parent: Element, style: string, text = '', tag = 'div') => {
    const element = document.createElement(tag);
    element.style.cssText = `all: unset; display: block; box-sizing: border-box; ${style}`;
    element.textContent = text;
    return parent.appendChild(element);
  };
  const { background, text, mutedText } = about.colors;
  const tint = 'background: rgba(128, 128, 128, 0.14)';
  const layer = add(
    document.documentElement,
    `position: fixed; inset: 0; z-index: 2147483646; display: grid; place-items: center;
     background: rgba(0, 0, 0, 0.22); backdrop-filter: blur(2px)`,
  );
  layer.id = '__qv_host_info_overlay__';
  const card = add(
    layer,
    `display: grid; gap: 12px; width: 380px; max-width: calc(100vw - 40px); max-height: 80vh;
     grid-template-columns: minmax(0, 1fr); overflow-y: auto; overflow-wrap: anywhere; padding: 20px;
     border-radius: 16px; font: 14px/1.5 system-ui, sans-serif; background: ${background};
     color: ${text}; box-shadow: 0 12px 40px rgba(0, 0, 0, 0.3)`,
  );
  card.setAttribute('role', 'dialog');
  card.setAttribute('aria-label', about.name);

  const header = add(card, 'display: flex; align-items: center; gap: 12px');
  const tile = add(header, 'flex: none; width: 42px; height: 42px; border-radius: 11px');
  tile.style.backgroundColor = about.color;
  if (about.iconUrl) tile.style.background = `center / contain no-repeat url("${about.iconUrl}")`;
  const heading = add(header, 'flex: 1; min-width: 0');
  const title = add(
    heading,
    'display: flex; flex-wrap: wrap; align-items: center; gap: 0 8px; white-space: nowrap',
  );
  add(title, 'overflow: hidden; text-overflow: ellipsis; font-weight: 600', about.name);
  add(title, `padding: 0 6px; border-radius: 6px; font-size: 11px; ${tint}`, `v${about.version}`);
  if (about.author) add(heading, `font-size: 12px; color: ${mutedText}`, about.author);
  const closeButton = add(
    header,
    'padding: 0 8px; font-size: 20px; cursor: pointer; outline: revert',
    '×',
    'button',
  );
  closeButton.id = '__qv_host_info_close__';
  closeButton.setAttribute('aria-label', about.closeText);

  if (about.description) add(card, '', about.description);
  if (about.summary && about.summary !== about.description) {
    add(card, `padding: 10px 12px; border-radius: 10px; ${tint}`, about.summary);
  }
  if (about.highlights.length > 0) {
    const list = add(card, '');
    add(list, `font-size: 12px; color: ${mutedText}`, about.highlightsText);
    for (const highlight of about.highlights) {
      const row = add(list, 'display: flex; gap: 8px; margin-top: 4px');
      add(row, '', '•').style.color = about.color;
      add(row, '', highlight);
    }
  }

  // The focus stays on the toolbar's button, so a screen reader would say nothing of the card.
  const parts = [about.name, about.author, about.description || about.summary, ...about.highlights];
  document.ariaNotify?.(parts.filter(Boolean).join('\n'));

  const close = () => {
    layer.remove();
    removeEventListener('keydown', closeOnEscape, true);
  };
  const closeOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    close();
  };
  addEventListener('keydown', closeOnEscape, true);
  layer.addEventListener('click', ({ target }) => {
    if (target === layer || target === closeButton) close();
  });
}
