// Uploads a packaged release to the beta channel, and with --stable to the public one too.
//   OSS_PREFIX=… KIVOSTRELL_UPDATE_URL=… node scripts/release/publish.ts [--tag v1.2.0] [--stable] [folder]
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { parseFeed } from '@kivostrell/desktop-runtime/updates/feed';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { exitIfDevInstance } from './guard-dev-instance-env.ts';

async function publish(): Promise<void> {
  const { values, positionals } = parseArgs({
    options: { tag: { type: 'string' }, stable: { type: 'boolean' } },
    allowPositionals: true,
  });
  const folder = positionals[0] ?? 'release';
  const { OSS_PREFIX: storage, KIVOSTRELL_UPDATE_URL: base } = process.env;
  if (!storage || !base) throw new Error('OSS_PREFIX and KIVOSTRELL_UPDATE_URL must be set');
  const betaFeeds = readdirSync(folder).filter((name) => /^beta.*\.yml$/.test(name));
  if (betaFeeds.length === 0) throw new Error(`${folder} has no feed: run "npm run package" first`);
  const upload = (source: string, name: string) =>
    systemTools.run('ossutil', ['cp', join(folder, source), `${storage}/${name}`, '--force']);
  // One for each system that the release was built for.
  for (const betaFeed of betaFeeds) {
    const text = readFileSync(join(folder, betaFeed), 'utf8');
    const { version, files } = parseFeed(text);
    const tag = (values.tag || `v${version}`).replace(/^refs\/tags\//, '');
    if (/[/\\]/.test(tag)) throw new Error('tag name must not contain path separators');
    const stableFeeds = values.stable ? [betaFeed.replace('beta', 'latest')] : [];
    const feeds = [`${tag}-${betaFeed}`, betaFeed, ...stableFeeds];
    const names = [...feeds, ...files.map(({ url }) => url)];
    const unsafe = names.find((name) => /[/\\]|\.\./.test(name));
    if (unsafe) throw new Error(`refusing to publish the file name ${unsafe}`);

    // The feeds go last, so that no desktop is offered a file that isn't there.
    for (const { url } of files) await upload(url, url);
    for (const name of feeds) {
      await upload(betaFeed, name);
      const address = `${withoutEndSlashes(base)}/${encodeURIComponent(name)}`;
      const published = await fetch(address);
      if ((await published.text()) !== text) throw new Error(`${name} is not served as uploaded`);
      console.log(`Published ${name}`);
    }
  }
}

exitIfDevInstance();
await publish().catch((error) => {
  console.error(`[publish] ${messageOf(error)}`);
  process.exitCode = 1;
});
