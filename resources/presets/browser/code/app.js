// The desktop owns the tabs and lays the active one over #content. This page draws the rest.
import { toUrl } from './address.js';
import { $, setIcon } from './dom.js';
import { renderDownload } from './downloads.js';
import { renderTabs, titleOf } from './tab-strip.js';
import { setLocale, t } from './texts.js';

const { browser } = kivostrell;
const address = $('address');

let tabs = [];
/** Where each tab is going, until its page arrives. */
const pendingUrls = new Map();
let isEditing = false;
let isOpeningTab = false;
let isAddressRefused = false;
let queue = Promise.resolve();
let isRefreshQueued = false;

const activeTab = () => tabs.find(({ isActive }) => isActive);
const isBlank = ({ url, tabHandle }) => url === 'about:blank' && !pendingUrls.has(tabHandle);

const commands = {
  'new-tab': newTab,
  'close-tab': ({ tabHandle }) => closeTab(tabHandle),
  'next-tab': (tab) => selectAt((tabs.indexOf(tab) + 1) % tabs.length),
  'previous-tab': (tab) => selectAt(tabs.indexOf(tab) - 1),
  'focus-address': focusAddress,
  back: ({ tabHandle }) => browser.back(tabHandle),
  forward: ({ tabHandle }) => browser.forward(tabHandle),
  reload: (tab) => isBlank(tab) || browser.reload(tab.tabHandle),
  'force-reload': (tab) => isBlank(tab) || browser.reload(tab.tabHandle, true),
  stop: ({ tabHandle }) => browser.stop(tabHandle),
  'dev-tools': ({ tabHandle }) => browser.openDevTools(tabHandle),
  'tab-9': () => selectAt(-1),
};
for (let number = 1; number < 9; number++) commands[`tab-${number}`] = () => selectAt(number - 1);

/** Runs actions one at a time, each on the tabs as the previous one left them. */
function act(action) {
  queue = queue
    .then(async () => {
      await action?.(activeTab());
      await refresh();
    })
    .catch(reportError);
}

async function refresh() {
  isRefreshQueued = false;
  const previous = activeTab()?.tabHandle;
  // Null in a preview, which has no tabs.
  const listed = await browser.listTabs();
  if (listed?.length === 0) {
    await newTab();
    return refresh();
  }
  tabs = listed ?? [];
  const tab = activeTab();
  if (tab?.tabHandle === previous) return render();
  // In a new tab the user may be typing already.
  isEditing &&= isOpeningTab;
  isOpeningTab = isAddressRefused = false;
  render();
  placeTab();
  if (tab && isBlank(tab) && document.hasFocus()) focusAddress();
}

function newTab() {
  // At once, so that the first keys are not lost.
  address.value = '';
  isEditing = false;
  isOpeningTab = true;
  address.focus();
  return browser.newTab();
}

function selectAt(index) {
  const tab = tabs.at(index);
  return tab && browser.activateTab(tab.tabHandle);
}

async function closeTab(handle) {
  const index = tabs.findIndex(({ tabHandle }) => tabHandle === handle);
  if (tabs[index]?.isActive) await selectAt(index + 1 < tabs.length ? index + 1 : index - 1);
  await browser.closeTab(handle);
}

function focusAddress() {
  address.focus();
  if (!isEditing) address.select();
}

function go(tab, typed) {
  // The shown address is redacted, so it must not be loaded as it stands.
  if (typed === tab.url) return commands.reload(tab);
  const url = toUrl(typed);
  isAddressRefused = url === undefined;
  if (isAddressRefused) return;
  isEditing = false;
  pendingUrls.set(tab.tabHandle, url);
  address.blur();
  // Not awaited: a page that is slow to start must not hold up the other commands.
  browser.navigate(tab.tabHandle, url).then(() => act());
}

function placeTab() {
  const { x, y, width, height } = $('content').getBoundingClientRect();
  const tab = activeTab();
  if (tab) browser.setTabBounds(tab.tabHandle, { x, y, width, height });
}

function render() {
  const withTargets = tabs.map((tab) =>
    tab.url === 'about:blank' ? { ...tab, url: pendingUrls.get(tab.tabHandle) ?? tab.url } : tab,
  );
  renderTabs(withTargets, {
    select: (handle) => act(() => browser.activateTab(handle)),
    close: (handle) => act(() => closeTab(handle)),
  });
  const tab = activeTab();
  $('start').hidden = tab !== undefined && !isBlank(tab);
  if (!tab) return;
  renderToolbar(tab);
  renderProblem(tab.problem);
  const notice = isAddressRefused ? t('notWeb') : t(tab.networkRisk.status);
  $('notice').hidden = !notice;
  $('notice').textContent = notice ?? '';
  renderRequest(tab, tabs.find(({ isAwaited }) => isAwaited));
}

/** What the page or the agent wants of the user. */
function renderRequest(tab, awaited) {
  const { wish, tabHandle } = tab;
  const isElsewhere = awaited !== undefined && awaited !== tab;
  $('request').hidden = !wish && !awaited;
  $('allow').hidden = $('refuse').hidden = !wish;
  $('show-tab').hidden = Boolean(wish) || !isElsewhere;
  if (wish) {
    const text = wish === 'tab' ? 'wantsTab' : 'wantsDownload';
    $('request-text').textContent = t(text, { site: URL.parse(tab.url)?.host });
    $('allow').onclick = () => act(() => browser.answerWish(tabHandle, true));
    $('refuse').onclick = () => act(() => browser.answerWish(tabHandle, false));
  } else if (awaited) {
    const text = isElsewhere ? 'awaitsTab' : 'awaitsPause';
    $('request-text').textContent = t(text, { title: titleOf(awaited) });
    $('show-tab').onclick = () => act(() => browser.activateTab(awaited.tabHandle));
  }
}

function renderToolbar(tab) {
  $('back').disabled = !tab.canBack;
  $('forward').disabled = !tab.canForward;
  $('reload').disabled = isBlank(tab);
  $('reload').hidden = tab.isLoading;
  $('stop').hidden = !tab.isLoading;

  const pendingUrl = pendingUrls.get(tab.tabHandle);
  const url = isBlank(tab) ? '' : (pendingUrl ?? tab.url);
  if (!isEditing && address.value !== url) {
    address.value = url;
    if (document.activeElement === address) address.select();
  }
  const isShown = url && !pendingUrl && !isEditing && !tab.problem;
  const [icon, label] = !isShown
    ? ['search', 'address']
    : url.startsWith('https:')
      ? ['lock', 'secure']
      : ['warning', 'insecure'];
  setIcon($('security'), icon);
  $('security').title = t(label);
}

function renderProblem(problem) {
  $('problem').hidden = !problem;
  if (!problem) return;
  const kind = problem.errorDesc?.startsWith('ERR_CERT') ? 'certificate' : problem.kind;
  $('problem-title').textContent = t(kind);
  $('problem-hint').textContent = t(`${kind}Hint`);
  $('problem-code').textContent = problem.errorDesc ?? '';
}

browser.onWcvEvent((event) => {
  const { kind, tabId, url } = event;
  if (kind === 'download') return renderDownload(event);
  if (kind === 'shortcut') return act(commands[event.command]);
  if (kind === 'tab-created' && url !== 'about:blank') pendingUrls.set(tabId, url);
  if (['navigate', 'finish', 'fail', 'tab-closed'].includes(kind)) pendingUrls.delete(tabId);
  if (!isRefreshQueued) act();
  isRefreshQueued = true;
});

for (const button of document.querySelectorAll('[data-command]')) {
  button.onclick = () => act(commands[button.dataset.command]);
}
$('address-bar').onsubmit = (event) => {
  event.preventDefault();
  const typed = address.value.trim();
  if (typed) act((tab) => tab && go(tab, typed));
};
address.oninput = () => {
  isEditing = true;
  isAddressRefused = false;
  render();
};
address.onkeydown = ({ key }) => {
  if (key !== 'Escape') return;
  isEditing = isAddressRefused = false;
  render();
};
// The first click selects the whole address; later ones place the caret.
address.onmousedown = (event) => {
  if (document.activeElement === address) return;
  event.preventDefault();
  focusAddress();
};
// The field stays the active element when a click in the tab takes the keyboard.
addEventListener('blur', () => isEditing || address.blur());
new ResizeObserver(placeTab).observe($('content'));
addEventListener('kivostrell:locale', ({ detail }) => {
  setLocale(detail);
  render();
});

act();
setLocale(await kivostrell.system.getLocale());
