import type {
  GitHubUpdateSource,
  RemoteAppManifest,
} from '../../contracts/install/update-state.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, isText, textOrUndefined } from '../../contracts/records.ts';
import { CHANGELOG_FILE, capChangelog } from './changelog.ts';
import { getRawBase, requestFromSource } from './source-request.ts';

const TOKEN_VARIABLES = ['KIVOSTRELL_GITHUB_TOKEN', 'GITHUB_TOKEN', 'GH_TOKEN'];

export async function checkGitHubForUpdate(source: GitHubUpdateSource): Promise<RemoteAppManifest> {
  const manifest = parseRemoteManifest(await fetchText(githubRawUrl(source, source.app_path)));
  if (!source.app_path.includes('/')) return manifest;
  const changelogUrl = githubRawUrl(source, besideManifest(source, CHANGELOG_FILE));
  const changelog = await fetchText(changelogUrl).then(capChangelog, () => undefined);
  return { ...manifest, changelog };
}

/** Throws for a path that would leave the repository, since the request carries the token. */
function githubRawUrl({ repo, branch }: GitHubUpdateSource, path: string): string {
  const segments = `${repo}/${branch || 'main'}/${path}`.split('/');
  if (segments.includes('..')) throw new Error(`invalid repository path: ${path}`);
  return [getRawBase(), ...segments.map(encodeURIComponent)].join('/');
}

/** The query keeps a cache from serving the previous version's package. */
export function githubPackageUrl(source: GitHubUpdateSource, file: string, version: string) {
  return `${githubRawUrl(source, besideManifest(source, file))}?v=${encodeURIComponent(version)}`;
}

/** The token for private repositories. No address but the raw-content one gets it. */
export function githubHeaders(url: string): Record<string, string> {
  const token = TOKEN_VARIABLES.map((name) => process.env[name]?.trim()).find(isText);
  return token && url.startsWith(`${getRawBase()}/`) ? { Authorization: `Bearer ${token}` } : {};
}

function besideManifest({ app_path }: GitHubUpdateSource, file: string): string {
  return app_path.slice(0, app_path.lastIndexOf('/') + 1) + file;
}

function fetchText(url: string): Promise<string> {
  const read = async (response: Response) => {
    if (!response.ok) throw new Error(formatGitHubHttpError(response.status));
    return response.text();
  };
  return requestFromSource(url, read, { headers: githubHeaders(url) });
}

function formatGitHubHttpError(status: number): string {
  return status === 404
    ? 'GitHub returned HTTP 404 (repo/path may be missing or private). A private repository needs an access token in KIVOSTRELL_GITHUB_TOKEN; or declare a marketplace/directory update_source instead.'
    : `GitHub returned HTTP ${status}`;
}

function parseRemoteManifest(text: string): RemoteAppManifest {
  let raw: unknown;
  try {
    raw = JSON.parse(text);
  } catch (error) {
    throw new Error(`remote app.json is not valid JSON: ${messageOf(error)}`);
  }
  if (!isRecord(raw)) throw new Error('remote app.json is not an object');
  const { version, quarn_file, id, artifact_sha256 } = raw;
  if (!isText(version)) throw new Error('remote app.json is missing string `version`');
  if (!isText(quarn_file)) throw new Error('remote app.json is missing string `quarn_file`');
  return {
    version,
    quarn_file,
    id: textOrUndefined(id),
    artifact_sha256: textOrUndefined(artifact_sha256),
    raw,
  };
}
