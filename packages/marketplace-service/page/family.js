// One app with its branches, each of which can be installed.
import { action, h, heading, muted, statusLine, tile } from './dom.js';
import { addressOf, bridge, orThrow, request } from './service.js';
import { currentLocale, t, translateFamily } from './texts.js';

const PRESET_PUBLISHER = 'KivoStrell';

export async function familyPage(encodedId) {
  const [{ family: published, variants }, installed = []] = await Promise.all([
    request(`/api/marketplace/families/${encodedId}`),
    bridge?.getInstalledMarketplaceApps(),
  ]);
  const family = translateFamily(published);
  const isRoot = (variant) => variant.variant_id === family.root_variant_id;
  const branches = await Promise.all(
    variants.toSorted((a, b) => isRoot(b) - isRoot(a)).map(withReleases),
  );
  const preset = await findInstalledPreset(family, branches[0], installed);
  const copies = preset ? [...installed, preset] : installed;
  const imagePath = branches[0]?.releases[0]?.preview_image_path;
  const title = h('div', {}, heading(family.title), muted(t('by', family.created_by_name)));
  return [
    h('div', { class: 'row' }, tile(family), title),
    family.description && h('p', { class: 'lines' }, family.description),
    !bridge && muted(t('needsDesktop')),
    branches
      .filter(({ releases }) => releases.length > 0)
      .map((branch) => branchCard(family, branch, copies)),
    imagePath &&
      h('img', {
        class: 'screenshot',
        src: addressOf(imagePath),
        alt: t('screenshot', family.title),
      }),
  ];
}

async function withReleases({ variant_id }) {
  const branch = await request(
    `/api/marketplace/variants/${encodeURIComponent(variant_id)}/releases`,
  );
  const names = branch.releases[0]?.capability_summary ?? [];
  const query = new URLSearchParams([
    ['locale', currentLocale()],
    ...names.map((name) => ['name', name]),
  ]);
  const permissions = await request(`/market/permissions?${query}`).catch(() => names);
  return { ...branch, permissions };
}

/** A preset came with the desktop, so it follows no variant and is recognized by its app id. */
async function findInstalledPreset(family, root, installed) {
  const latest = root?.releases[0];
  if (!bridge || !latest || family.created_by_name !== PRESET_PUBLISHER) return undefined;
  const ids = [latest.manifest_app_id, `app.local.${latest.manifest_app_id}`];
  if (installed.some(({ app_id }) => ids.includes(app_id))) return undefined;
  const apps = await bridge.listPublishableApps({ include_app_ids: ids });
  const app = apps.find(({ id }) => ids.includes(id));
  if (!app) return undefined;
  const isCurrent = app.version.localeCompare(latest.version, 'en', { numeric: true }) >= 0;
  const release_id = isCurrent ? latest.release_id : undefined;
  return { app_id: app.id, variant_id: root.variant.variant_id, release_id };
}

function branchCard(family, { variant, releases, permissions }, installed) {
  const [latest] = releases;
  const kind = variant.variant_id === family.root_variant_id ? 'original' : 'branch';
  const copy = installed.find(({ variant_id }) => variant_id === variant.variant_id);
  const control = bridge && installControl(family, variant, latest, copy);
  const title = h('h2', {}, t(kind, variant.author_name));
  const historyRow = (release) =>
    h('li', { class: 'lines' }, [releaseLabel(release), release.changelog].join('\n').trim());
  return h(
    'section',
    { class: 'card' },
    h(
      'div',
      { class: 'row' },
      h('div', { class: 'grow' }, title, muted(releaseLabel(latest))),
      control?.button,
    ),
    control?.feedback,
    latest.changelog && h('p', { class: 'lines' }, latest.changelog),
    muted(t(permissions.length > 0 ? 'permissions' : 'noPermissions')),
    permissions.length > 0 &&
      h(
        'ul',
        {},
        permissions.map((text) => h('li', {}, text)),
      ),
    releases.length > 1 &&
      h('details', {}, h('summary', {}, t('history')), h('ul', {}, releases.map(historyRow))),
  );
}

const releaseLabel = ({ version, created_at }) =>
  `v${version} · ${new Date(created_at).toLocaleDateString(document.documentElement.lang)}`;

/** By release id, the installs that run. They go on while the user is on another page. */
const installs = new Map();
/** By release id, the errors of the last attempts, since nobody may have been looking. */
const failures = new Map();

/** `copy` is the installed app that follows this variant, if there is one. */
function installControl({ family_id }, { variant_id }, release, copy) {
  const { release_id, artifact_sha256, version, manifest_app_id } = release;
  let appId = copy?.release_id === release_id ? copy.app_id : undefined;
  const status = statusLine();
  const bar = h('progress', { max: '100', hidden: true, 'aria-label': t('installing') });

  function showProgress({ release_id: reported, phase, percent }) {
    if (reported !== release_id) return;
    if (percent === null) bar.removeAttribute('value');
    else bar.value = percent;
    status.show(t(phase === 'download' ? 'downloading' : 'installing'));
  }

  function start() {
    failures.delete(release_id);
    const target = { family_id, variant_id, release_id, artifact_sha256, version };
    const installing = bridge
      .installRelease({ ...target, manifest_app_id })
      .then(orThrow)
      .finally(() => installs.delete(release_id));
    installing.catch((error) => failures.set(release_id, error));
    installs.set(release_id, installing);
    return installing;
  }

  async function install() {
    const unsubscribe = bridge.onInstallProgress(showProgress);
    showProgress({ release_id, phase: 'download', percent: null });
    bar.hidden = false;
    try {
      appId = (await (installs.get(release_id) ?? start())).app_id;
    } finally {
      unsubscribe();
      bar.hidden = true;
    }
    button.textContent = t('open');
    status.show(t('imported'), 'success');
  }

  const onclick = action(status, () => (appId ? bridge.openApp(appId) : install()));
  const label = t(appId ? 'open' : copy ? 'update' : 'install');
  const button = h('button', { class: 'primary', onclick }, label);
  if (!appId && failures.has(release_id)) status.showFailure(failures.get(release_id));
  // Once the page is shown, go on with the install that was started on an earlier visit.
  setTimeout(() => !appId && installs.has(release_id) && button.isConnected && button.click());
  return { button, feedback: [bar, status.element] };
}
