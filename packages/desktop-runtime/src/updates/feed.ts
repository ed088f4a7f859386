// The release feed: one YAML file per channel and platform, beside the files that it lists.
import { parse, stringify } from 'yaml';

export interface ReleaseFile {
  /** Relative to the release folder. */
  url: string;
  /** Base64. */
  sha512: string;
  size?: number;
}

export interface UpdateInfo {
  version: string;
  files: ReleaseFile[];
  /** A release may declare more, such as its signing team. */
  [field: string]: unknown;
}

export interface Target {
  platform: string;
  arch: string;
}

export function feedName(channel: string, platform: string): string {
  if (platform === 'win32') return `${channel}.yml`;
  return `${channel}-${platform === 'darwin' ? 'mac' : platform}.yml`;
}

/** The archive that updates an installation on this target. */
export function archiveName(product: string, version: string, { platform, arch }: Target): string {
  if (platform !== 'darwin') return `${product}-${version}-${platform}-${arch}.tar.gz`;
  return `${product}-${version}${arch === 'arm64' ? '-arm64' : ''}-mac.zip`;
}

export const formatFeed = (feed: UpdateInfo) => stringify(feed, { lineWidth: 0 });

export function parseFeed(text: string): UpdateInfo {
  const feed = parse(text);
  // The version becomes a folder name.
  if (typeof feed?.version !== 'string' || !/^\w[\w.+-]*$/.test(feed.version)) {
    throw new Error('the update feed names no valid version');
  }
  const isFile = (file: ReleaseFile | null) =>
    typeof file?.url === 'string' && typeof file.sha512 === 'string';
  return { ...feed, files: Array.isArray(feed.files) ? feed.files.filter(isFile) : [] };
}
