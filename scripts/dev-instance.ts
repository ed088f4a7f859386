// Lets a runner find a development instance through its manifest, and prove that it talks to it.
import { existsSync, readFileSync } from 'node:fs';
import { bearerHeader } from '../contracts/authoring/server-routes.ts';
import { debuggerFileOf } from '../contracts/debug/debugger-file.ts';
import { withoutEndSlashes } from '../contracts/end-slashes.ts';
import { messageOf } from '../contracts/message-of.ts';

interface RemoteDevManifest {
  instance_id: string;
  urls?: { cdp?: string; sdk_iframe?: string; renderer?: string; cli_bridge_health?: string };
  ports?: { cdp_actual?: number | string; cdp_requested?: number | string };
}

interface Lookup {
  /** The runner's own variables, in order of preference. */
  envNames?: string[];
  env?: NodeJS.ProcessEnv;
}

type Identified = { instance_id?: unknown; instanceId?: unknown } | null;

interface PageEvidence {
  page_url: string;
  window_instance: string | null;
  runtime_instance: Identified;
  runtime_instance_error: string | null;
}

const collectPageEvidence = `(async () => {
  const id = window.__KIVOSTRELL_INSTANCE__;
  const page = { page_url: location.href, window_instance: typeof id === 'string' ? id : null,
    runtime_instance: null, runtime_instance_error: null };
  try {
    page.runtime_instance = (await window.desktopAPI?.getRuntimeInstance?.()) ?? null;
  } catch (error) {
    page.runtime_instance_error = error.message;
  }
  return page;
})()`;

const orOneOf = (names: string[]) => (names.length > 0 ? ` or one of ${names.join(', ')}` : '');

function readRemoteDevManifest(env = process.env): RemoteDevManifest | null {
  const path = env.KIVOSTRELL_INSTANCE_MANIFEST;
  if (!path) return null;
  let manifest: RemoteDevManifest | null;
  try {
    manifest = JSON.parse(readFileSync(path, 'utf8'));
  } catch (error) {
    throw new Error(`Cannot read KIVOSTRELL_INSTANCE_MANIFEST=${path}: ${messageOf(error)}`);
  }
  if (typeof manifest?.instance_id === 'string' && manifest.instance_id) return manifest;
  throw new Error(`Invalid remote-dev manifest at ${path}: missing instance_id`);
}

/** A manifest wins over the variables. No port is ever assumed. */
export function resolveCdpConfig({ envNames = [], env = process.env }: Lookup) {
  const manifest = readRemoteDevManifest(env);
  if (manifest) {
    const port = [manifest.ports?.cdp_actual, manifest.ports?.cdp_requested]
      .map(Number)
      .find((one) => Number.isInteger(one) && one > 0);
    const url = manifest.urls?.cdp || (port && `http://127.0.0.1:${port}`);
    const path = env.KIVOSTRELL_INSTANCE_MANIFEST ?? '';
    if (url)
      return { source: 'manifest', manifest, cdpBase: withSecret(withoutEndSlashes(url), path) };
    throw new Error(`Remote-dev manifest ${path} has no CDP URL or port`);
  }
  const source = envNames.find((name) => env[name]);
  if (source) return { source, manifest, cdpBase: withoutEndSlashes(env[source] ?? '') };
  throw new Error(
    `Refusing to guess a CDP port. Set KIVOSTRELL_INSTANCE_MANIFEST${orOneOf(envNames)}.`,
  );
}

/** The instance's debugger answers only below a secret path. No other port is told the secret. */
function withSecret(base: string, manifestPath: string): string {
  const file = debuggerFileOf(manifestPath);
  if (!existsSync(file)) return base;
  const { host, port, pathname } = new URL(JSON.parse(readFileSync(file, 'utf8')).address);
  const isInstance = [host, `localhost:${port}`].some((one) => base === `http://${one}`);
  return isInstance ? `http://${host}${pathname}` : base;
}

export function resolveSdkBase(lookup: Lookup & { manifest: RemoteDevManifest | null }): string {
  const { manifest, envNames = [], env = process.env } = lookup;
  if (manifest?.urls?.sdk_iframe) return new URL(manifest.urls.sdk_iframe).origin;
  const url = envNames.map((name) => env[name]).find(Boolean);
  if (url) return withoutEndSlashes(url);
  throw new Error(`Set KIVOSTRELL_INSTANCE_MANIFEST with urls.sdk_iframe${orOneOf(envNames)}.`);
}

/** Throws at the first mismatch. `cdp` evaluates in the shell page and awaits the result. */
export async function verifyManifestRuntime(options: {
  cdp: { evaluate(expression: string): Promise<unknown> };
  manifest: RemoteDevManifest | null;
}) {
  if (!options.manifest) return null;
  const { instance_id: expected, urls = {} } = options.manifest;
  const checkId = (label: string, answer: Identified) => {
    const found = answer?.instance_id ?? answer?.instanceId ?? 'missing';
    if (found === expected) return answer;
    throw new Error(`${label} instance mismatch: manifest=${expected} runtime=${found}`);
  };
  const checkHealth = async (label: string, url: string, headers = {}) => {
    const response = await fetch(url, { headers });
    if (response.ok) return checkId(label, (await response.json()) as Identified);
    throw new Error(`${label} ${url} returned ${response.status}: ${await response.text()}`);
  };

  const page = (await options.cdp.evaluate(collectPageEvidence)) as PageEvidence;
  if (page.window_instance !== expected) {
    const found = page.window_instance ?? 'missing';
    throw new Error(`CDP page instance mismatch: manifest=${expected} window=${found}`);
  }
  checkId('desktop runtime', page.runtime_instance);
  const [shown, named] = [URL.parse(page.page_url), URL.parse(urls.renderer ?? '')];
  if (
    shown?.protocol.startsWith('http') &&
    shown.port &&
    named?.port &&
    shown.port !== named.port
  ) {
    throw new Error(`renderer URL mismatch: manifest=${urls.renderer} page=${page.page_url}`);
  }
  const { cli_bridge_health: bridge, sdk_iframe: server } = urls;
  const readToken = 'window.desktopAPI.ensureSdkIframeServer().then(({ token }) => token)';
  const headers = server ? bearerHeader(String(await options.cdp.evaluate(readToken))) : {};
  return {
    expected_instance_id: expected,
    page,
    cli_bridge: bridge ? await checkHealth('cli bridge health', bridge) : null,
    sdk_iframe: server
      ? await checkHealth('sdk iframe health', new URL('/api/health', server).href, headers)
      : null,
  };
}
