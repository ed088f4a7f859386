// Lets the user pick an element of a running app, and marks it while the agent works on it.
import { type PostToHost, postToHost } from './host-port.ts';

const SHIMMER_CSS = `
@keyframes __qv_shimmer__ { from { background-position: -200% 0 } to { background-position: 200% 0 } }
.__qv_shimmer__ { position: relative !important; overflow: hidden !important }
.__qv_shimmer__::after {
  content: ''; position: absolute; inset: 0; z-index: 2147483640;
  background: linear-gradient(90deg, transparent 25%, rgba(var(--kivo-accent-rgb), 0.08) 50%, transparent 75%);
  background-size: 200% 100%; animation: __qv_shimmer__ 1.5s ease-in-out infinite;
  pointer-events: none; border-radius: inherit;
}`;

export const buildEditModeInjectionJS = () => `(${startPicking})(${postToHost})`;
export const buildExitEditModeJS = () => `(${stopPicking})(); (${removeShimmer})()`;
export const buildShimmerJS = (selector: string) =>
  `(${addShimmer})(${JSON.stringify(selector)}, ${JSON.stringify(SHIMMER_CSS)})`;
export const buildRemoveShimmerJS = () => `(${removeShimmer})()`;
/** Earlier versions put their edit and info buttons inside the app's page. */
export const buildEditButtonJS = () => `(${removeLegacyButtons})()`;

function startPicking(post: PostToHost): void {
  if (document.getElementById('__qv_edit_overlay__')) return;
  const addLayer = (id: string, style: string) => {
    const layer = document.createElement('div');
    layer.id = id;
    layer.style.cssText = `position: fixed; box-sizing: border-box; ${style}`;
    return document.body.appendChild(layer);
  };
  const overlay = addLayer(
    '__qv_edit_overlay__',
    'inset: 0; z-index: 2147483644; cursor: crosshair; background: rgba(var(--kivo-accent-rgb), 0.04)',
  );
  const outline = addLayer(
    '__qv_edit_highlight__',
    `z-index: 2147483645; display: none; pointer-events: none; transition: all 0.12s;
     border: 2px dashed var(--kivo-accent, #30D158); border-radius: 4px;
     box-shadow: 0 0 0 4px rgba(var(--kivo-accent-rgb), 0.1)`,
  );
  const tooltip = addLayer(
    '__qv_edit_tooltip__',
    `z-index: 2147483646; display: none; pointer-events: none; max-width: 300px; padding: 3px 8px;
     border-radius: 4px; background: #1e1e2e; color: #e2e8f0; font: 11px monospace;
     white-space: nowrap; overflow: hidden; text-overflow: ellipsis`,
  );

  // Attributes, not properties: a form's `id` may be one of its fields.
  const idOf = (element: Element) => element.getAttribute('id') ?? '';
  const labelOf = (element: Element) => {
    const tag = element.tagName.toLowerCase();
    if (idOf(element)) return `${tag}#${idOf(element)}`;
    return element.classList[0] ? `${tag}.${element.classList[0]}` : tag;
  };
  const isRoot = (element: Element) =>
    element === document.body || element === document.documentElement;
  const elementAt = ({ clientX, clientY }: MouseEvent) => {
    overlay.style.pointerEvents = 'none';
    const element = document.elementFromPoint(clientX, clientY);
    overlay.style.pointerEvents = '';
    return element && !idOf(element).startsWith('__qv_') ? element : undefined;
  };
  const describe = (element: Element) => {
    const breadcrumbs: string[] = [];
    let step: Element | null = element;
    for (; step && !isRoot(step) && breadcrumbs.length < 6; step = step.parentElement) {
      breadcrumbs.unshift(labelOf(step));
    }
    const { color, fontSize, backgroundColor, padding, margin, borderRadius, fontWeight, display } =
      getComputedStyle(element);
    return {
      selector: idOf(element) ? `#${idOf(element)}` : labelOf(element),
      tag: element.tagName,
      text: (element.textContent ?? '').slice(0, 200),
      html: element.outerHTML.slice(0, 5000),
      breadcrumbs,
      styles: {
        color,
        fontSize,
        backgroundColor,
        padding,
        margin,
        borderRadius,
        fontWeight,
        display,
      },
      rect: element.getBoundingClientRect().toJSON(),
    };
  };

  overlay.addEventListener('mousemove', (event) => {
    const element = elementAt(event);
    const isPickable = element && !isRoot(element);
    outline.style.display = tooltip.style.display = isPickable ? 'block' : 'none';
    if (!isPickable) return;
    const { left, top, width, height } = element.getBoundingClientRect();
    outline.style.left = `${left - 2}px`;
    outline.style.top = `${top - 2}px`;
    outline.style.width = `${width + 4}px`;
    outline.style.height = `${height + 4}px`;
    tooltip.textContent = `<${labelOf(element)}>`;
    tooltip.style.left = `${Math.min(left, innerWidth - 200)}px`;
    tooltip.style.top = `${Math.max(0, top - 28)}px`;
  });
  overlay.addEventListener('click', (event) => {
    event.preventDefault();
    event.stopPropagation();
    const element = elementAt(event);
    if (element) post({ type: 'qv:element-selected', payload: describe(element) });
  });

  const onKeyDown = (event: KeyboardEvent) => {
    const focused = document.activeElement;
    if (event.key === 'Escape') {
      event.preventDefault();
      stop();
      post({ type: 'qv:edit-mode-exit' });
    } else if (event.key === 'Enter' && focused && !isRoot(focused)) {
      // The keyboard's way to pick: Tab to a control, then Enter.
      event.preventDefault();
      event.stopPropagation();
      post({ type: 'qv:element-selected', payload: describe(focused) });
    }
  };
  const stop = () => {
    for (const layer of [overlay, outline, tooltip]) layer.remove();
    document.removeEventListener('keydown', onKeyDown, true);
  };
  document.addEventListener('keydown', onKeyDown, true);
  overlay.addEventListener('__qv_stop__', stop);
}

/** Asks the overlay to remove itself, which also ends its key listener. */
function stopPicking(): void {
  document.getElementById('__qv_edit_overlay__')?.dispatchEvent(new Event('__qv_stop__'));
}

function addShimmer(selector: string, css: string): void {
  let element: Element | null;
  try {
    element = document.querySelector(selector);
  } catch {
    return; // Ids and classes of a page need not be valid selectors.
  }
  if (!element) return;
  if (!document.getElementById('__qv_edit_shimmer_style__')) {
    const style = document.createElement('style');
    style.id = '__qv_edit_shimmer_style__';
    style.textContent = css;
    document.head.append(style);
  }
  element.classList.add('__qv_shimmer__');
}

function removeShimmer(): void {
  for (const element of document.querySelectorAll('.__qv_shimmer__')) {
    element.classList.remove('__qv_shimmer__');
  }
  document.getElementById('__qv_edit_shimmer_style__')?.remove();
}

function removeLegacyButtons(): void {
  for (const id of ['__qv_edit_btn__', '__qv_info_btn__']) document.getElementById(id)?.remove();
}
