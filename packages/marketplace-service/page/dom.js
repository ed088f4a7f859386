// Names, descriptions and icons come from strangers. They enter the page only as text nodes or
// images, never as markup.
import { t } from './texts.js';

/** `attributes` may hold listeners such as `onclick`. Children that are false or absent are skipped. */
export function h(tag, attributes = {}, ...children) {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) {
    if (typeof value === 'function') element.addEventListener(name.slice(2), value);
    else if (value || value === '') element.setAttribute(name, value === true ? '' : value);
  }
  element.append(...children.flat().filter(Boolean));
  return element;
}

export const heading = (text) => h('h1', { tabindex: '-1' }, text);
export const muted = (text) => h('p', { class: 'muted' }, text);
export const field = (label, control) => h('label', {}, label, control);

/**
 * Shapes that draw other shapes can multiply until the page hangs, in an icon of 1 kB. Gradients
 * cannot, nor can a clip or a mask of one plain shape.
 */
const MULTIPLYING = [
  'use, pattern, marker, feImage, image, foreignObject, style, set, animate',
  ':is(clipPath, mask) > :nth-child(2), :is(clipPath, mask) > * > *',
  ':is(clipPath, mask) :is([clip-path], [mask], [style])',
].join();

const wrapGlyph = (shapes) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" color="#fff" fill="none" stroke="#fff" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round">${shapes}</svg>`;
const defaultGlyph = wrapGlyph('<rect x="5" y="5" width="14" height="14" rx="3"/>');

function glyphOf(shapes) {
  if (!shapes) return defaultGlyph;
  const svg = wrapGlyph(shapes);
  const parsed = new DOMParser().parseFromString(svg, 'image/svg+xml');
  return parsed.querySelector(MULTIPLYING) ? defaultGlyph : svg;
}

/** An SVG in an `img` runs no script and loads nothing. */
export function tile({ icon_svg, icon_color }) {
  const svg = glyphOf(icon_svg);
  const src = `data:image/svg+xml,${encodeURIComponent(svg.toWellFormed())}`;
  const image = h('img', { src, alt: '', onerror: () => image.remove() });
  const element = h('span', { class: 'tile' }, image);
  if (/^#[\da-f]{6}$/i.test(icon_color)) element.style.background = icon_color;
  return element;
}

/** A line for the outcome of an action. */
export function statusLine() {
  const element = h('p', { class: 'status', role: 'status' });
  const show = (text = '', kind = 'muted') => {
    element.className = `status ${kind}`;
    element.textContent = text;
  };
  /** What the user has declined is no failure. */
  const showFailure = ({ message }) =>
    show(message === 'cancelled' ? '' : t('failed', message), 'error');
  return { element, show, showFailure };
}

/** Makes a listener that runs `work` once at a time and shows its failure in `status`. */
export function action(status, work) {
  let isBusy = false;
  return async (event) => {
    event.preventDefault();
    if (isBusy) return;
    const control = event.submitter ?? event.currentTarget;
    isBusy = true;
    control.ariaDisabled = 'true';
    status.show();
    try {
      await work();
    } catch (error) {
      status.showFailure(error);
    } finally {
      isBusy = false;
      control.ariaDisabled = null;
    }
  };
}
