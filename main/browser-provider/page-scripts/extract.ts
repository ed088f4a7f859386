// Runs in web pages: their links, text or metadata, filtered and in pages that fit a budget.
import type { ExtractRequest } from '@kivostrell/kivoagent';
import type { Refs } from './refs.ts';

interface Item {
  name?: string;
  text?: string;
  href?: string;
  domain?: string;
  visible?: boolean;
  bounds?: object;
}

export function extractData(
  refs: Refs,
  request: Omit<ExtractRequest, 'budget'> & { maxItems: number; maxChars: number },
) {
  const { type, mode, cursor = '', maxItems, maxChars } = request;
  const normalize = (text?: string | null) => (text ?? '').replace(/\s+/g, ' ').trim();

  function isVisible(element: Element): boolean {
    const { width, height, top, left, bottom, right } = element.getBoundingClientRect();
    const isInViewport = bottom >= 0 && right >= 0 && top <= innerHeight && left <= innerWidth;
    const options = { opacityProperty: true, visibilityProperty: true };
    return width > 0 && height > 0 && isInViewport && element.checkVisibility(options);
  }

  function links(): Item[] {
    return [...document.querySelectorAll('a[href]')]
      .map((link) => {
        const written = link.getAttribute('href') ?? '';
        const url = URL.parse(written, document.baseURI);
        return {
          text: normalize(link.textContent).slice(0, 500),
          href: url?.href ?? written,
          domain: url?.hostname,
          visible: isVisible(link),
          bounds: refs.boundsOf(link),
        };
      })
      .filter(({ visible }) => visible || mode === 'full');
  }

  function visibleText(): string {
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    const pieces: string[] = [];
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      const text = normalize(node.textContent);
      if (text && node.parentElement && isVisible(node.parentElement)) pieces.push(text);
    }
    return pieces.join(' ');
  }

  function textChunks(): Item[] {
    if (!document.body) return [];
    const text = mode === 'full' ? normalize(document.body.innerText) : visibleText();
    return Array.from({ length: Math.ceil(text.length / maxChars) }, (_, index) => ({
      text: text.slice(index * maxChars, (index + 1) * maxChars),
    }));
  }

  function metadata(): Item[] {
    const meta = (selector: string) =>
      normalize(document.querySelector<HTMLMetaElement>(`meta[${selector}]`)?.content);
    const canonical = document.querySelector<HTMLLinkElement>('link[rel="canonical"]')?.href;
    const sharedUrl = meta('property="og:url"');
    return [
      { name: 'title', text: normalize(document.title) },
      { name: 'description', text: meta('name="description"') },
      { name: 'canonical', text: canonical, href: canonical },
      { name: 'lang', text: normalize(document.documentElement.lang) },
      { name: 'og:title', text: meta('property="og:title"') },
      { name: 'og:description', text: meta('property="og:description"') },
      { name: 'og:url', text: sharedUrl, href: sharedUrl },
    ].filter(({ text }) => text);
  }

  const fieldsOf = ({ name, text, href, domain }: Item) => [name, text, href, domain];
  const mentions = (fields: (string | undefined)[], wanted: string | undefined) =>
    fields.some((field) =>
      normalize(field).toLowerCase().includes(normalize(wanted).toLowerCase()),
    );
  const all = (type === 'links' ? links() : type === 'text' ? textChunks() : metadata()).filter(
    (item) =>
      mentions(fieldsOf(item), request.query) && mentions([item.domain, item.href], request.domain),
  );

  const start = Math.max(0, Number.parseInt(cursor.replace(/^cursor:/, ''), 10) || 0);
  const items: Item[] = [];
  let usedChars = 0;
  for (const item of all.slice(start, start + maxItems)) {
    usedChars += fieldsOf(item).join('').length;
    if (usedChars <= maxChars) items.push(item);
    // An oversized first item goes alone, or the cursor would never advance.
    else if (items.length === 0) items.push({ ...item, text: item.text?.slice(0, maxChars) });
    else break;
  }
  const next = start + items.length;
  const truncated = next < all.length || usedChars > maxChars;
  const nextCursor = next < all.length ? `cursor:${next}` : undefined;
  return { type, mode, items, nextCursor, totalEstimate: all.length, truncated };
}
