// The frame of the page, and its routes: #publish, #account, #family/<id>, else the listing.
import { accountPage } from './account.js';
import { discoverPage } from './discover.js';
import { action, h, heading, statusLine } from './dom.js';
import { familyPage } from './family.js';
import { publishPage } from './publish.js';
import { bridge, orThrow } from './service.js';
import { currentLocale, t } from './texts.js';

const [header, main] = ['header', 'main'].map((tag) => document.querySelector(tag));
let shownLocale;
let newestRender = 0;

async function render() {
  const turn = ++newestRender;
  const [route, id] = location.hash.slice(1).split('/');
  const section = bridge && (route === 'publish' || route === 'account') ? route : 'discover';
  shownLocale = currentLocale();
  document.documentElement.lang = shownLocale === 'zh' ? 'zh-CN' : 'en';
  document.title = t('name');
  header.replaceChildren(...toolbar(section));

  const pages = { discover: discoverPage, publish: publishPage, account: accountPage };
  const loading = route === 'family' ? familyPage(id) : pages[section](render);
  const content = await loading.catch(failurePage);
  if (turn !== newestRender) return;
  main.replaceChildren(...content.flat().filter(Boolean));
  scrollTo(0, 0);
  // The link that led here is gone, so the keyboard starts at the new heading.
  if (document.hasFocus()) main.querySelector('h1')?.focus();
}

function toolbar(section) {
  const link = (name) =>
    h('a', { href: `#${name}`, 'aria-current': name === section && 'page' }, t(name));
  const brand = h('strong', {}, t('name'));
  if (!bridge) return [brand, h('nav', {}, link('discover'))];

  const status = statusLine();
  const importApp = action(status, async () => {
    orThrow(await bridge.importLocalApp());
    if (section === 'publish') await render();
    else status.show(t('imported'), 'success');
  });
  return [
    brand,
    h('nav', {}, ['discover', 'publish', 'account'].map(link)),
    status.element,
    h('button', { onclick: importApp }, t('import')),
    h('button', { onclick: () => bridge.close() }, t('close')),
  ];
}

const failurePage = (error) => [
  heading(t('loadFailed')),
  h('p', { class: 'status error', role: 'alert' }, error.message),
  h('p', {}, h('button', { onclick: render }, t('retry'))),
];

// The bridge sets the color scheme, which the styles follow by themselves.
window.__kivostrellMarketplaceHostSyncReady = true;
addEventListener('kivoBridge:localeChanged', () => currentLocale() !== shownLocale && render());
addEventListener('hashchange', render);
// A link to the page that is already shown fires no hashchange, but should refresh it.
header.addEventListener('click', ({ target }) => target.hash === location.hash && render());
// The desktop keeps the page while the user is elsewhere. A half-filled form stays as it is.
document.addEventListener('visibilitychange', () => {
  const isList = !/^#(publish|account)/.test(location.hash);
  if (!document.hidden && isList) render();
});
render();
