// One app with its branches, each of which can be installed.
import { action, h, heading, muted, statusLine, tile } from './dom.js';
import { addressOf, bridge, orThrow, request } from './service.js';
import { t } from './texts.js';

export async function familyPage(encodedId) {
  const [{ family, variants }, installed = []] = await Promise.all([
    request(`/api/marketplace/families/${encodedId}`),
    bridge?.getInstalledMarketplaceApps(),
  ]);
  const isRoot = (variant) => variant.variant_id === family.root_variant_id;
  const branches = await Promise.all(
    variants.toSorted((a, b) => isRoot(b) - isRoot(a)).map(withReleases),
  );
  const imagePath = branches[0]?.releases[0]?.preview_image_path;
  const title = h('div', {}, heading(family.title), muted(t('by', family.created_by_name)));
  return [
    h('div', { class: 'row' }, tile(family), title),
    family.description && h('p', { class: 'lines' }, family.description),
    !bridge && muted(t('needsDesktop')),
    branches
      .filter(({ releases }) => releases.length > 0)
      .map((branch) => branchCard(family, branch, installed)),
    imagePath &&
      h('img', {
        class: 'screenshot',
        src: addressOf(imagePath),
        alt: t('screenshot', family.title),
      }),
  ];
}

const withReleases = ({ variant_id }) =>
  request(`/api/marketplace/variants/${encodeURIComponent(variant_id)}/releases`);

function branchCard(family, { variant, releases }, installed) {
  const [latest] = releases;
  const kind = variant.variant_id === family.root_variant_id ? 'original' : 'branch';
  const permissions = latest.capability_summary?.join(', ');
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
    muted(permissions ? t('permissions', permissions) : t('noPermissions')),
    releases.length > 1 &&
      h('details', {}, h('summary', {}, t('history')), h('ul', {}, releases.map(historyRow))),
  );
}

const releaseLabel = ({ version, created_at }) =>
  `v${version} · ${new Date(created_at).toLocaleDateString(document.documentElement.lang)}`;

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

  async function install() {
    const unsubscribe = bridge.onInstallProgress(showProgress);
    showProgress({ release_id, phase: 'download', percent: null });
    bar.hidden = false;
    try {
      const target = { family_id, variant_id, release_id, artifact_sha256, version };
      appId = orThrow(await bridge.installRelease({ ...target, manifest_app_id })).app_id;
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
  return { button, feedback: [bar, status.element] };
}
