import { translate } from './texts.js';

export const $ = (id) => document.getElementById(id);

export function fromTemplate(id) {
  const element = document.importNode($(id).content.firstElementChild, true);
  translate(element);
  return element;
}

export function setIcon(element, name) {
  const svg = element.querySelector('svg');
  if (svg.dataset.icon === name) return;
  svg.dataset.icon = name;
  svg.firstElementChild.setAttribute('href', `#i-${name}`);
}
