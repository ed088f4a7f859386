// Writes the feed files that the desktop's update client reads.
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha512Of } from '@kivostrell/desktop-runtime/updates/download';
import {
  feedName,
  formatFeed,
  parseFeed,
  type UpdateInfo,
} from '@kivostrell/desktop-runtime/updates/feed';
import { signFeed } from '@kivostrell/desktop-runtime/updates/signature';

/** The first is the feed's default file. */
const macArtifacts = {
  'x64 ZIP': /(?<!-arm64)-mac\.zip$/,
  'x64 DMG': /(?<!-arm64)\.dmg$/,
  'arm64 ZIP': /-arm64-mac\.zip$/,
  'arm64 DMG': /-arm64\.dmg$/,
};

/** Writes the stable feed for these files of the folder, and the beta feed from it. */
export async function writeFeed(
  folder: string,
  platform: string,
  version: string,
  names: string[],
) {
  const describe = async (url: string) => {
    const file = join(folder, url);
    return { url, sha512: await sha512Of(file), size: statSync(file).size };
  };
  const files = await Promise.all(names.map(describe));
  const feed = { version, files, path: names[0], releaseDate: new Date().toISOString() };
  save(join(folder, feedName('latest', platform)), feed);
  writeBetaFeed(folder, platform);
}

/** `UPDATE_SIGNING_KEY` names the file of the private key. */
function save(file: string, feed: UpdateInfo): void {
  const key = process.env.UPDATE_SIGNING_KEY;
  writeFileSync(file, formatFeed(key ? signFeed(feed, readFileSync(key, 'utf8')) : feed));
}

function writeBetaFeed(folder: string, platform: string): void {
  const feed = parseFeed(readFileSync(join(folder, feedName('latest', platform)), 'utf8'));
  if (platform === 'darwin') {
    feed.files = Object.entries(macArtifacts).map(([kind, pattern]) => {
      const file = feed.files.find(({ url }) => pattern.test(url));
      if (!file) throw new Error(`latest-mac.yml lists no ${kind}`);
      return file;
    });
    feed.path = feed.files[0]?.url;
  }
  const name = feedName('beta', platform);
  save(join(folder, name), feed);
  console.log(`${name} generated: ${feed.version}`);
}
