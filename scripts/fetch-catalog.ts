// Refreshes the provider catalog and the logos that ship with the program. Run it before packaging:
//   KIVOSTRELL_CATALOG_URL=… node scripts/fetch-catalog.ts [output folder]
import { existsSync } from 'node:fs';
import { mkdir, readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, posix } from 'node:path';
import { type CatalogV1, parseBundleCatalog } from '@kivostrell/model-catalog';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { messageOf } from '../contracts/message-of.ts';

type Source = 'cloud' | 'local-repo' | 'previous-bundle';

const { env } = process;
const LOGO_BASENAME_RE = /^[a-z0-9][\w-]*\.png$/i;
const CATALOG_TIMEOUT_MS = Number(env.KIVOSTRELL_FETCH_CATALOG_TIMEOUT_MS) || 30_000;
const LOGO_TIMEOUT_MS = Number(env.KIVOSTRELL_FETCH_LOGO_TIMEOUT_MS) || 15_000;
const LOCAL_CATALOG_REPO = join(homedir(), 'app', 'kivostrell-catalog');
const OUT_DIR = process.argv[2] ?? join(import.meta.dirname, '..', 'resources');
const OUT_CATALOG = join(OUT_DIR, 'catalog-fallback.json');
const OUT_LOGOS_DIR = join(OUT_DIR, 'logos');

const log = (text: string) => console.log(`[fetch-catalog] ${text}`);

async function download(url: string | URL, timeoutMs: number, accept = '*/*'): Promise<Buffer> {
  const signal = AbortSignal.timeout(timeoutMs);
  const response = await fetch(url, { headers: { accept }, signal });
  if (!response.ok) throw new Error(`HTTP ${response.status} from ${url}`);
  return Buffer.from(await response.arrayBuffer());
}

function fetchCloud(): Promise<Buffer> {
  if (!env.KIVOSTRELL_CATALOG_URL) throw new Error('KIVOSTRELL_CATALOG_URL is not set');
  const url = new URL('/catalog/v1.json', env.KIVOSTRELL_CATALOG_URL);
  return download(url, CATALOG_TIMEOUT_MS, 'application/json');
}

const readIfThere = (path: string) => (existsSync(path) ? readFile(path) : undefined);

async function loadCatalog(): Promise<{ catalog: CatalogV1; source: Source }> {
  const localCatalog = join(LOCAL_CATALOG_REPO, 'dist', 'v1.json');
  const sources = [
    ['cloud', 'cloud...', fetchCloud],
    ['local-repo', `local repo at ${localCatalog}`, () => readIfThere(localCatalog)],
    ['previous-bundle', `previous bundle at ${OUT_CATALOG}`, () => readIfThere(OUT_CATALOG)],
  ] as const;
  for (const [source, place, read] of sources) {
    log(`trying ${place}`);
    try {
      const bytes = await read();
      if (bytes) return { catalog: parseBundleCatalog(bytes.toString()), source };
    } catch (error) {
      log(`${source} failed: ${messageOf(error)}`);
    }
  }
  throw new Error(
    'no catalog source available (cloud / local repo / previous bundle all empty). ' +
      'For dev: clone kivostrell-catalog to ~/app/kivostrell-catalog. ' +
      `For CI: ensure network access to ${URL.parse(env.KIVOSTRELL_CATALOG_URL ?? '')?.hostname ?? 'KIVOSTRELL_CATALOG_URL'}.`,
  );
}

async function fetchLogo(url: string): Promise<Buffer | undefined> {
  try {
    return await download(url, LOGO_TIMEOUT_MS);
  } catch (error) {
    log(`logo fetch failed ${url}: ${messageOf(error)}`);
  }
}

async function readLocalLogo(file: string): Promise<Buffer | undefined> {
  const assets = join(LOCAL_CATALOG_REPO, 'assets');
  const path = join(assets, file);
  if (existsSync(path) && isReallyWithin(assets, path))
    return readFile(path).catch(() => undefined);
}

async function syncLogos({ providers }: CatalogV1, source: Source): Promise<void> {
  let written = 0;
  let skipped = 0;
  for (const { id, logo } of providers) {
    if (!logo) continue;
    const name = posix.basename(logo.file);
    if (!LOGO_BASENAME_RE.test(name)) {
      log(`skipping logo with invalid basename "${name}" for provider ${id}`);
      continue;
    }
    const target = join(OUT_LOGOS_DIR, name);
    if (source === 'previous-bundle' && (await stat(target).catch(() => undefined))?.size) {
      skipped++;
      continue;
    }
    const image =
      source === 'cloud'
        ? ((await fetchLogo(logo.url)) ?? (await readLocalLogo(logo.file)))
        : ((await readLocalLogo(logo.file)) ?? (await fetchLogo(logo.url)));
    if (!image) continue;
    await atomicWrite(target, image);
    written++;
  }
  log(`logos: ${written} written, ${skipped} skipped (already present)`);
}

try {
  await mkdir(OUT_LOGOS_DIR, { recursive: true });
  const { catalog, source } = await loadCatalog();
  await atomicWrite(OUT_CATALOG, `${JSON.stringify(catalog, null, 2)}\n`);
  const { data_version, schema_version } = catalog;
  log(
    `wrote ${OUT_CATALOG} (data_version=${data_version}, schema=${schema_version}, source=${source})`,
  );
  await syncLogos(catalog, source);
} catch (error) {
  console.error('[fetch-catalog] FATAL:', messageOf(error));
  process.exitCode = 1;
}
