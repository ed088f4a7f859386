// The npm packages of an app's `dependencies`, each fetched once as a single module.
import { escapeHtml } from '../../contracts/escape-html.ts';
import { messageOf } from '../../contracts/message-of.ts';
import {
  exactVersionPattern,
  packageNamePattern,
} from '../../contracts/shared-libs/custom-library.ts';
import { SHARED_LIBRARY_REGISTRY } from '../../contracts/shared-libs/registry.ts';
import { desktopAPI } from '../desktop-api.ts';
import { sha256 } from '../log-client.ts';

const MAX_PACKAGES = 10;
const MAX_FILE_SIZE = 2 * 1024 * 1024;
const MAX_TOTAL_SIZE = 10 * 1024 * 1024;
const DOWNLOAD_TIMEOUT_MS = 30_000;
const PACKAGE_CDN = import.meta.env.VITE_PACKAGE_CDN_URL || 'https://esm.sh';

/** Bundles by `name@version`. */
const bundles = new Map<string, string>();

const warn = (text: string) => console.warn(`[dep-cache] ${text}`);

/** The keys of the packages that are ready, in manifest order. One that fails is left out. */
export async function resolveAndCacheDeps(dependencies: object): Promise<string[]> {
  const keys: string[] = [];
  let totalSize = 0;
  for (const key of validateDependencies(dependencies)) {
    const bundle = bundles.get(key) ?? (await readFromDisk(key)) ?? (await download(key));
    if (bundle === undefined) continue;
    bundles.set(key, bundle);
    totalSize += bundle.length;
    if (totalSize > MAX_TOTAL_SIZE) {
      warn(`Total size limit exceeded at ${key}, stopping`);
      break;
    }
    keys.push(key);
  }
  return keys;
}

function validateDependencies(dependencies: object): string[] {
  const entries = Object.entries(dependencies).filter(([name]) => {
    const isCurated = Object.hasOwn(SHARED_LIBRARY_REGISTRY, name);
    if (isCurated) console.log(`[dep-cache] Skipping ${name} — already in shared_libs`);
    return !isCurated;
  });
  return entries.flatMap(([name, version], index) => {
    const reason = findRefusal(name, String(version), index);
    if (reason) warn(`Skipping ${name}@${version}: ${reason}`);
    return reason ? [] : `${name}@${version}`;
  });
}

function findRefusal(name: string, version: string, index: number): string | undefined {
  if (index >= MAX_PACKAGES) return `Exceeds max ${MAX_PACKAGES} packages`;
  if (!packageNamePattern.test(name)) return 'Invalid package name';
  if (!exactVersionPattern.test(version)) return 'Only exact versions allowed (no ^, ~, *, latest)';
  return undefined;
}

async function readFromDisk(key: string): Promise<string | undefined> {
  const entry = await desktopAPI()
    ?.depCacheRead?.(key)
    .catch(() => undefined);
  if (!entry?.ok) return undefined;
  if (sha256(entry.content) === entry.hash) return entry.content;
  warn(`Hash mismatch for ${key}, re-downloading`);
  return undefined;
}

async function download(key: string): Promise<string | undefined> {
  let bundle: string;
  try {
    bundle = await fetchBundle(key);
  } catch (error) {
    warn(`Failed to resolve ${key}: ${messageOf(error)}`);
    // Another resolution may have stored it meanwhile.
    return readFromDisk(key);
  }
  if (bundle.length > MAX_FILE_SIZE) {
    warn(`${key} exceeds 2MB limit (${(bundle.length / 1024 / 1024).toFixed(1)}MB), skipping`);
    return undefined;
  }
  desktopAPI()
    ?.depCacheWrite?.(key, bundle, sha256(bundle))
    .catch(() => {});
  return bundle;
}

async function fetchBundle(key: string): Promise<string> {
  const signal = AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS);
  const fetchText = async (path: string) => {
    const response = await fetch(PACKAGE_CDN + path, { signal });
    if (!response.ok) throw new Error(`HTTP ${response.status} fetching ${key}`);
    return response.text();
  };
  const text = await fetchText(`/${key}?bundle&target=es2022`);
  // The CDN may answer with a stub that re-exports the bundle, whose path a data URL cannot resolve.
  const [, target] = /^export \* from ["'](\/[^"']+)["']/m.exec(text) ?? [];
  return target && text.length < 2_000 ? fetchText(target) : text;
}

/** Module scripts that put each package on a window global once the document is parsed. */
export function getDepScriptTags(keys: readonly string[]): string {
  return keys
    .flatMap((key) => {
      const bundle = bundles.get(key);
      if (bundle === undefined) {
        warn(`No cached content for ${key}, skipping script tag`);
        return [];
      }
      return `<script type="module" data-dep="${escapeHtml(key)}">
import * as __mod from "data:text/javascript;base64,${toBase64(bundle)}";
window[${JSON.stringify(globalNameOf(key))}] = __mod.default || __mod;
</script>`;
    })
    .join('\n');
}

function globalNameOf(key: string): string {
  const [name = ''] = key.replace(/^@[^/]*\//, '').split('@');
  return name.replace(/[^\w$]/g, '_');
}

function toBase64(text: string): string {
  const bytes = new TextEncoder().encode(text);
  let binary = '';
  for (let at = 0; at < bytes.length; at += 8192) {
    binary += String.fromCharCode(...bytes.subarray(at, at + 8192));
  }
  return btoa(binary);
}
