import { $, fromTemplate, setIcon } from './dom.js';
import { t } from './texts.js';

const MIDDLE_BUTTON = 1;
const elements = new Map();
let activeElement;

/** Updates the elements in place, so that a click or the focus survives a page's events. */
export function renderTabs(tabs, { select, close }) {
  for (const [handle, element] of elements) {
    if (tabs.some(({ tabHandle }) => tabHandle === handle)) continue;
    element.remove();
    elements.delete(handle);
  }
  for (const tab of tabs) {
    const element = elements.get(tab.tabHandle) ?? addTab(tab.tabHandle, select, close);
    const button = element.querySelector('.select');
    button.title = button.querySelector('span').textContent = titleOf(tab);
    button.ariaCurrent = tab.isActive ? 'page' : null;
    setIcon(button, tab.isLoading ? 'spinner' : tab.problem ? 'warning' : 'globe');
    if (tab.isActive && element !== activeElement) {
      activeElement = element;
      element.scrollIntoView({ inline: 'nearest' });
    }
  }
}

function addTab(handle, select, close) {
  const element = fromTemplate('tab');
  element.querySelector('.select').onclick = () => select(handle);
  element.querySelector('.close').onclick = () => close(handle);
  element.onauxclick = ({ button }) => button === MIDDLE_BUTTON && close(handle);
  elements.set(handle, element);
  $('tabs').append(element);
  return element;
}

export function titleOf({ title, url, problem }) {
  const host = URL.parse(url)?.host;
  return (url !== 'about:blank' && problem?.kind !== 'fail' && title) || host || t('newTab');
}
