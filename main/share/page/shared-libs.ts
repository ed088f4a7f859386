// Loads an app's custom libraries from public CDNs. The curated ones exist only in the desktop.
import { escapeHtml } from '../../../contracts/escape-html.ts';
import { integrityPattern } from '../../../contracts/manifest/shared-libs.ts';
import { isRecord, isText } from '../../../contracts/records.ts';
import { ALLOWED_CDN_HOSTS } from '../../../contracts/shared-libs/custom-library.ts';
import { readShareSetting } from '../config.ts';

const DEFAULT_ALLOWED_CDN_HOSTS = [...ALLOWED_CDN_HOSTS, 'cdnjs.cloudflare.com'];

/** Empty when no entry is accepted. */
export function renderSharedLibScripts(entries: unknown): string {
  const tags = (Array.isArray(entries) ? entries : []).filter(isRecord).flatMap((entry) => {
    if (!isText(entry.cdn)) return [];
    const problem = findProblem(entry.cdn, entry);
    if (problem) console.warn(`[share-runtime] shared_libs entry ${problem}`);
    return problem ? [] : [renderTag(entry.cdn, entry)];
  });
  if (tags.length === 0) return '';
  const label = '<!-- KivoStrell share-tunnel: shared libraries of the manifest -->';
  return ['', label, ...tags, ''].join('\n  ');
}

export const listCdnHosts = (): string[] => [
  ...DEFAULT_ALLOWED_CDN_HOSTS,
  ...(readShareSetting('ALLOWED_CDN_HOSTS')
    ?.toLowerCase()
    .split(/[\s,]+/) ?? []),
];

function findProblem(cdn: string, { id, integrity }: Record<string, unknown>): string | undefined {
  const url = URL.parse(cdn);
  if (!url) return `rejected — malformed cdn url: ${JSON.stringify(cdn)}`;
  if (url.protocol !== 'https:') {
    return `rejected — only https:// CDN urls are accepted, got ${JSON.stringify(cdn)}`;
  }
  if (!listCdnHosts().includes(url.host)) {
    return `rejected — CDN host ${JSON.stringify(url.host)} is not on the allowed list (default: ${DEFAULT_ALLOWED_CDN_HOSTS.join(', ')}; extend via KIVOSTRELL_SHARE_ALLOWED_CDN_HOSTS env var)`;
  }
  if (isText(integrity) && integrityPattern.test(integrity)) return undefined;
  return `${JSON.stringify(id ?? cdn)} rejected — missing or malformed integrity (expected sha256, sha384 or sha512, a hyphen, then base64)`;
}

function renderTag(cdn: string, { id, integrity, cors_anonymous }: Record<string, unknown>) {
  const label = isText(id) ? `<!-- shared-lib:${escapeHtml(id)} -->` : '';
  const crossOrigin = cors_anonymous === false ? '' : ' crossorigin="anonymous"';
  const type = new URL(cdn).pathname.endsWith('.mjs') ? ' type="module"' : '';
  return `${label}<script src="${escapeHtml(cdn)}" integrity="${integrity}"${crossOrigin}${type}></script>`;
}
