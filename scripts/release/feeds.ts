// Writes the feed files that the desktop's update client reads.
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha512Of } from '@kivostrell/desktop-runtime/updates/download';
import { feedName, formatFeed, parseFeed } from '@kivostrell/desktop-runtime/updates/feed';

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
  writeFileSync(join(folder, feedName('latest', platform)), formatFeed(feed));
  writeBetaFeed(folder, platform);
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
  writeFileSync(join(folder, name), formatFeed(feed));
  console.log(`${name} generated: ${feed.version}`);
}
