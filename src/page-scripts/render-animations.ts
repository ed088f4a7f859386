// Two effects that make an app's changes visible: a reveal of the first frame, and a pulse on the
// elements that an update changed. Both remove what they added.
import { accentRgb } from '../../contracts/theme/colors.ts';

const EASE_OUT = 'cubic-bezier(0.22, 1, 0.36, 1)';

const REVEAL_CSS = `
@keyframes __qv_reveal_content__ {
  0% { opacity: 0; transform: translateY(8px) scale(0.995); filter: blur(12px) saturate(0.9) }
  60% { opacity: 1; transform: translateY(0) scale(1); filter: blur(2px) saturate(1) }
  100% { opacity: 1; transform: translateY(0) scale(1); filter: blur(0) saturate(1) }
}
@keyframes __qv_reveal_glass__ {
  from { opacity: 0.5; backdrop-filter: blur(16px) saturate(1.1) }
  to { opacity: 0; backdrop-filter: blur(0) saturate(1) }
}
html.__qv_revealing__ { overflow: hidden !important }
@media (prefers-reduced-motion: no-preference) {
  body.__qv_revealing__ { animation: __qv_reveal_content__ 700ms ${EASE_OUT} both !important }
  body.__qv_revealing__::after {
    content: ''; position: fixed; inset: 0; z-index: 2147483646; pointer-events: none;
    background: rgba(255, 255, 255, 0.08); animation: __qv_reveal_glass__ 750ms ease-out both;
  }
}`;

const HIGHLIGHT_CSS = `
@keyframes __qv_patch_pulse__ {
  0%, 100% { box-shadow: 0 0 0 0 ${accentRgb(0)}, 0 0 0 0 ${accentRgb(0)}; filter: brightness(1) }
  25% { box-shadow: 0 0 0 3px ${accentRgb(0.3)}, 0 0 16px 4px ${accentRgb(0.25)}; filter: brightness(1.04) }
  60% { box-shadow: 0 0 0 2px ${accentRgb(0.2)}, 0 0 8px 2px ${accentRgb(0.15)}; filter: brightness(1.02) }
}
.__qv_highlight__ { border-radius: 4px }
@media (prefers-reduced-motion: no-preference) {
  .__qv_highlight__ { animation: __qv_patch_pulse__ 1100ms ${EASE_OUT} 2 !important }
}`;

/** Runs the reveal in a page that is already loaded. */
export const REVEAL_JS = `(${revealLoadedPage})(${JSON.stringify(REVEAL_CSS)}, ${runReveal})`;

/** Markup for a page's head, so that its first frame is already part of the reveal. */
export const buildRevealInjection = () =>
  `<style id="__qv_reveal_style__">${REVEAL_CSS}</style><script>(${runReveal})()</script>`;

export function buildHighlightJS(selectors: readonly string[]): string {
  if (selectors.length === 0) return '';
  return `(${highlight})(${JSON.stringify(selectors)}, ${JSON.stringify(HIGHLIGHT_CSS)})`;
}

function revealLoadedPage(css: string, run: typeof runReveal): void {
  if (document.getElementById('__qv_reveal_style__')) return;
  const style = document.createElement('style');
  style.id = '__qv_reveal_style__';
  style.textContent = css;
  document.head.append(style);
  run();
}

function runReveal(): void {
  const name = '__qv_revealing__';
  const revealBody = () => {
    document.body.classList.add(name);
    setTimeout(() => {
      document.documentElement.classList.remove(name);
      document.body.classList.remove(name);
      document.getElementById('__qv_reveal_style__')?.remove();
    }, 850);
  };
  document.documentElement.classList.add(name);
  if (document.body) revealBody();
  else document.addEventListener('DOMContentLoaded', revealBody, { once: true });
}

function highlight(selectors: readonly string[], css: string): void {
  const name = '__qv_highlight__';
  const clear = () => {
    document.getElementById('__qv_highlight_style__')?.remove();
    for (const element of document.querySelectorAll(`.${name}`)) element.classList.remove(name);
  };
  const findAll = (selector: string) => {
    try {
      return [...document.querySelectorAll(selector)];
    } catch {
      return [];
    }
  };
  clear();
  const style = document.createElement('style');
  style.id = '__qv_highlight_style__';
  style.textContent = css;
  document.head.append(style);
  for (const element of selectors.flatMap(findAll).slice(0, 200)) element.classList.add(name);
  // A newer highlight has replaced the style, and ends by its own timer.
  setTimeout(() => style.isConnected && clear(), 2500);
}
