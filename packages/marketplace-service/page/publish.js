// The user's own apps: publishing them, their updates, and delisting.
import { signInPage } from './account.js';
import { action, field, h, heading, muted, statusLine, tile } from './dom.js';
import { bridge, orThrow, requestIfSignedIn, requestSignedIn } from './service.js';
import { t } from './texts.js';

/**
 * The outcome of the last action, for `show` of the next page's status line: a success, or a failure
 * that came after the user had left the page.
 */
let outcome = [];

export async function publishPage(refresh) {
  const own = await requestIfSignedIn('/api/marketplace/publisher/releases');
  if (!own) return signInPage(refresh);
  const include_app_ids = Object.keys(await bridge.getPublishRecords());
  const [apps, subscriptions] = await Promise.all([
    bridge.listPublishableApps({ include_app_ids }),
    bridge.getInstalledMarketplaceApps(),
  ]);
  // By variant, not by app id: two different apps may have had the same id.
  const releaseOf = ({ id }) => {
    const followed = subscriptions.find(({ app_id }) => app_id === id);
    return own.releases.find(({ variant_id }) => variant_id === followed?.variant_id);
  };
  const elsewhere = own.releases.filter((one) => !apps.some((app) => releaseOf(app) === one));
  const finish = (message) => {
    outcome = [message, 'success'];
    return refresh();
  };
  const cards = [
    ...apps.map((app) => appCard(app, releaseOf(app), finish)),
    ...elsewhere.map((release) => remoteCard(release, finish)),
  ];
  const status = statusLine();
  status.show(...outcome);
  outcome = [];
  return [
    heading(t('publishTitle')),
    status.element,
    cards.length ? cards : muted(t('nothingToPublish')),
  ];
}

function appCard(app, release, finish) {
  const status = statusLine();
  // The copy here can be older than the release, as after the import of a friend's.
  const isNew = !release || compareVersions(app.version, release.version) > 0;
  const proposed = isNew ? app.version : nextPatch(release.version);
  const version = h('input', { required: true, pattern: '\\d+\\.\\d+\\.\\d+.*', value: proposed });
  // Left empty: a drafted phrase would reach every user in the publisher's language.
  const changelog = h('textarea', { rows: '2' });

  const onsubmit = action(status, async () => {
    status.show(t('publishing'));
    const reply = await bridge.publishApp({
      appId: app.id,
      version: version.value,
      changelog: changelog.value,
      family_id: release?.family_id,
      variant_id: release?.variant_id,
    });
    // The app was deleted while this page was open.
    if (reply.error === 'manifest.json not found') reply.error = t('notOnThisComputer');
    if (!reply.ok && reply.error !== 'cancelled' && !status.element.isConnected) {
      outcome = [t('failed', `${app.name}: ${reply.error}`), 'error'];
    }
    const published = orThrow(reply);
    await bridge.savePublishRecord(app.id, published.version, published.sha256);
    await finish(t('published', published.version));
  });

  const state = release ? t('publishedAs', release.version) : t('notPublished');
  return h(
    'form',
    // The fields and buttons of all cards read the same.
    { class: 'card', 'aria-label': app.name, onsubmit },
    titleRow(app, app.name, state),
    field(t('version'), version),
    field(t('changelog'), changelog),
    h(
      'div',
      { class: 'row' },
      h('button', { class: 'primary' }, t(release ? 'publishUpdate' : 'publish')),
      release && delistControl(release, app.id, status, finish),
    ),
    status.element,
  );
}

function remoteCard(release, finish) {
  const status = statusLine();
  return h(
    'section',
    { class: 'card', 'aria-label': release.family_title },
    titleRow({}, release.family_title, t('publishedAs', release.version)),
    muted(t('notOnThisComputer')),
    delistControl(release, undefined, status, finish),
    status.element,
  );
}

const titleRow = (icon, title, state) =>
  h('div', { class: 'row' }, tile(icon), h('div', {}, h('h2', {}, title), muted(state)));

/** Asks first, in place. */
function delistControl({ family_id }, appId, status, finish) {
  const row = h('div', { class: 'row' });
  const button = (key, onclick, tone) =>
    h('button', { type: 'button', class: tone, onclick }, t(key));
  const delist = action(status, async () => {
    await requestSignedIn(`/api/marketplace/families/${encodeURIComponent(family_id)}`, 'DELETE');
    if (appId) await bridge.deletePublishRecord(appId);
    await finish(t('delisted'));
  });
  const start = button('delist', ask, 'danger');
  const cancel = button('cancel', () => {
    status.show();
    row.replaceChildren(start);
    start.focus();
  });
  function ask() {
    status.show(t('delistQuestion'));
    row.replaceChildren(cancel, button('confirmDelist', delist, 'danger'));
    cancel.focus();
  }
  row.append(start);
  return row;
}

const compareVersions = new Intl.Collator('en', { numeric: true }).compare;

const nextPatch = (version) =>
  version.replace(/^(\d+\.\d+\.)(\d+).*/, (_, head, patch) => head + (Number(patch) + 1));
