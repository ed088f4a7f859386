// Validates what an app may access beyond its own page: ports, folders, web sites.
import { isOneOf, isRecord, isText } from '../records.ts';
import { expandBraces, MAX_ALTERNATIVES } from './globs.ts';
import { isIntegerWithin, refuse, show } from './problem.ts';

type Manifest = Record<string, unknown>;

const CHROME_FEATURES = [
  'address_bar',
  'back_forward',
  'reload',
  'tabs',
  'bookmarks',
  'history',
  'downloads',
  'find',
  'zoom',
] as const;

export function checkListenPorts({ listen_ports }: Manifest): void {
  if (listen_ports === undefined) return;
  if (!Array.isArray(listen_ports)) refuse('listen_ports must be an array if present');
  for (const [index, port] of listen_ports.entries()) {
    const field = `listen_ports[${index}]`;
    if (typeof port === 'number') {
      if (!isIntegerWithin(port, 1024, 65535)) {
        refuse(`${field} must be an integer port in [1024..65535]`);
      }
      continue;
    }
    if (!Array.isArray(port) || port.length !== 2) {
      refuse(`${field} must be a port number or [start,end] range`);
    }
    const [start, end] = port;
    if (!isIntegerWithin(start, 1024) || !isIntegerWithin(end, start, 65535)) {
      refuse(`${field} range must be integer ports with 1024 <= start <= end <= 65535`);
    }
  }
}

export function checkExternalRoots({ external_roots }: Manifest, capabilities: string[]): void {
  if (external_roots === undefined) return;
  if (!Array.isArray(external_roots)) refuse('external_roots must be an array if present');
  const ids = new Set<string>();
  for (const [index, root] of external_roots.entries()) {
    const field = `external_roots[${index}]`;
    const id = checkExternalRoot(root, field);
    if (ids.has(id)) refuse(`external_roots[] contains duplicate id ${show(id)}`);
    ids.add(id);
  }
  if (external_roots.length > 0 && !capabilities.includes('host.fs.external')) {
    refuse(
      "external_roots[] requires the 'host.fs.external' capability to be declared in capabilities[]",
    );
  }
}

function checkExternalRoot(root: unknown, field: string): string {
  if (!isRecord(root)) refuse(`${field} must be an object`);
  const { id, env, access, globs } = root;
  if (!isText(id) || id.length > 32) {
    refuse(`${field}.id must be a non-empty string ≤32 chars, got ${show(id)}`);
  }
  if (!/^[a-z0-9_]+$/.test(id)) {
    refuse(`${field}.id must match /^[a-z0-9_]+$/, got ${show(id)}`);
  }
  for (const member of ['env', 'default']) {
    const value = root[member];
    if (value !== undefined && !isText(value)) {
      refuse(`${field}.${member} must be a non-empty string when present, got ${show(value)}`);
    }
  }
  if (env === undefined && root.default === undefined) {
    refuse(`${field} must have at least one of env or default — install needs a path to resolve`);
  }
  if (!isOneOf(['ro', 'rw'], access)) {
    refuse(`${field}.access must be 'ro' or 'rw', got ${show(access)}`);
  }
  if (globs === undefined) return id;
  if (!Array.isArray(globs)) refuse(`${field}.globs must be an array when present`);
  const bad = globs.findIndex((glob) => !isText(glob));
  if (bad >= 0) refuse(`${field}.globs[${bad}] must be a non-empty string`);
  if (!globs.every(expandBraces)) {
    refuse(`${field}.globs must have at most ${MAX_ALTERNATIVES} alternatives each`);
  }
  return id;
}

export function checkWebviewConfig({ webview_config }: Manifest, capabilities: string[]): void {
  if (webview_config === undefined) return;
  if (!isRecord(webview_config)) refuse('webview_config must be an object');
  const { partition_id, chrome_features, default_url, agent_allowlist, system_reserved } =
    webview_config;
  if (typeof partition_id !== 'string') {
    refuse(`webview_config.partition_id must be a string, got ${show(partition_id)}`);
  }
  if (!/^[A-Za-z0-9._-]{3,64}$/.test(partition_id)) {
    refuse(
      `webview_config.partition_id must match /^[A-Za-z0-9._-]{3,64}$/, got ${show(partition_id)}`,
    );
  }
  checkChromeFeatures(chrome_features);
  checkDefaultUrl(default_url);
  checkAgentAllowlist(agent_allowlist);
  if (system_reserved !== undefined && typeof system_reserved !== 'boolean') {
    refuse(
      `webview_config.system_reserved must be boolean if present, got ${show(system_reserved)}`,
    );
  }
  if (!capabilities.includes('host.embedded_webview')) {
    refuse(
      "webview_config requires the 'host.embedded_webview' capability to be declared in capabilities[]",
    );
  }
  const wake = ['background:wake', 'system:wake', 'system:notify-action'].find((capability) =>
    capabilities.includes(capability),
  );
  if (wake) {
    refuse(
      `webview_config conflicts with '${wake}' capability — Phase 1 forbids combining embedded_webview with wake-class capabilities (CONTEXT.md pit #12). Drop the wake cap or remove webview_config.`,
    );
  }
}

function checkChromeFeatures(features: unknown): void {
  if (features === undefined) return;
  if (!Array.isArray(features)) {
    refuse('webview_config.chrome_features must be an array if present');
  }
  for (const [index, feature] of features.entries()) {
    const field = `webview_config.chrome_features[${index}]`;
    if (!isOneOf(CHROME_FEATURES, feature)) {
      refuse(`${field} must be one of [${CHROME_FEATURES.join('|')}], got ${show(feature)}`);
    }
    if (features.indexOf(feature) < index) refuse(`${field} duplicate value ${show(feature)}`);
  }
}

function checkDefaultUrl(url: unknown): void {
  if (url === undefined) return;
  const field = 'webview_config.default_url';
  if (!isText(url)) refuse(`${field} must be a non-empty string if present`);
  if (!url.startsWith('https://') && !url.startsWith('kivostrell://')) {
    refuse(
      `${field} must start with https:// or kivostrell:// (no http:// or file://), got ${show(url)}`,
    );
  }
}

function checkAgentAllowlist(hosts: unknown): void {
  if (hosts === undefined) return;
  if (!Array.isArray(hosts)) {
    refuse('webview_config.agent_allowlist must be an array if present');
  }
  if (hosts.length === 1 && hosts[0] === '*') return;
  for (const [index, host] of hosts.entries()) {
    const field = `webview_config.agent_allowlist[${index}]`;
    if (!isText(host)) refuse(`${field} must be a non-empty string`);
    if (host === '*') {
      refuse(
        `${field} '*' is only allowed as a single-element wildcard (mixing '*' with hostnames is ambiguous)`,
      );
    }
    if (!isHostPattern(host)) {
      refuse(`${field} must be a hostname or *.suffix wildcard, got ${show(host)}`);
    }
  }
}

function isHostPattern(host: string): boolean {
  const labels = (host.startsWith('*.') ? host.slice(2) : host).split('.');
  return labels.every((label) => /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/i.test(label));
}
