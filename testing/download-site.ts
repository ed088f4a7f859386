// An https site on loopback that serves a folder: a fake Node distribution, and published runtimes.
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, createReadStream, existsSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';
import { createCertificate } from '@kivostrell/desktop-runtime/server/certificate';
import { Header } from 'tar';
import { sha256, writeFiles, zipOf } from './sample-package.ts';

export type DownloadSite = Awaited<ReturnType<typeof startDownloadSite>>;

const publishingTool = fileURLToPath(new URL('../scripts/publish-runtimes.ts', import.meta.url));

/** Names are taken as they are, hostile ones too. `{ link }` makes a symbolic link. */
export function tarballOf(entries: Record<string, string | { link: string }>): Buffer {
  const blocks = Object.entries(entries).flatMap(([path, content]) => {
    const isFile = typeof content === 'string';
    const body = Buffer.from(isFile ? content : '');
    const kind = isFile
      ? { type: 'File' as const }
      : { type: 'SymbolicLink' as const, linkpath: content.link };
    const header = Buffer.alloc(512);
    new Header({ path, mode: 0o755, size: body.length, mtime: new Date(), ...kind }).encode(header);
    return [header, body, Buffer.alloc(-body.length & 511)];
  });
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]));
}

/** Runs the real Node, with its pretended version in `FAKE_NODE`. */
const fakeNode = (version: string) =>
  `#!/bin/sh\nFAKE_NODE=${version} exec '${process.execPath}' "$@"\n`;

export async function startDownloadSite() {
  const folder = mkdtempSync(join(tmpdir(), 'download-site-'));
  const { key, cert } = createCertificate('localhost');
  const requests: string[] = [];
  const server = createServer({ key, cert }, ({ url = '' }, response) => {
    requests.push(url);
    if (existsSync(join(folder, url))) createReadStream(join(folder, url)).pipe(response);
    else response.writeHead(404).end();
  });
  await once(server.listen(0, 'localhost'), 'listening');
  const origin = `https://localhost:${(server.address() as AddressInfo).port}`;
  const put = (files: Parameters<typeof writeFiles>[1]) => writeFiles(folder, files);
  put({
    'certificate.pem': cert,
    'bin/ossutil': '#!/bin/sh\n[ "$1" = cp ] && mkdir -p "$(dirname "$3")" && cp "$2" "$3"\n',
  });
  chmodSync(join(folder, 'bin/ossutil'), 0o755);
  /** Points a desktop at this site. */
  const env = {
    NODE_EXTRA_CA_CERTS: join(folder, 'certificate.pem'),
    KIVOSTRELL_RUNTIME_INDEX_URL: `${origin}/runtimes/index.json`,
    KIVOSTRELL_TOOL_INDEX_URL: `${origin}/tools.json`,
    KIVOSTRELL_NODE_DIST_URL: `${origin}/dist`,
    KIVOSTRELL_PYTHON_DIST_URL: `${origin}/python`,
  };

  function releaseNode(version: string): void {
    const top = `node-v${version}`;
    const builds: [string, Buffer][] = ['darwin-arm64', 'darwin-x64', 'linux-x64'].map((build) => [
      `${top}-${build}.tar.gz`,
      tarballOf({ [`${top}-${build}/bin/node`]: fakeNode(version) }),
    ]);
    builds.push([`${top}-win-x64.zip`, zipOf({ [`${top}-win-x64/node.exe`]: 'MZ' })]);
    const shasums = builds.map(([name, bytes]) => `${sha256(bytes)}  ${name}\r\n`).join('');
    put({ [`dist/v${version}/SHASUMS256.txt`]: shasums });
    for (const [name, bytes] of builds) put({ [`dist/v${version}/${name}`]: bytes });
  }

  /** Runs the publishing tool, which "uploads" to this site. */
  function publishNode(version: string) {
    const settings = {
      PUBLIC_BASE: `${origin}/runtimes`,
      OSS_PREFIX: join(folder, 'runtimes'),
      PATH: [join(folder, 'bin'), process.env.PATH].join(delimiter),
    };
    const options = { env: { ...process.env, ...env, ...settings } };
    return promisify(execFile)(process.execPath, [publishingTool, `--node=${version}`], options);
  }

  function close(): void {
    server.close();
    server.closeAllConnections();
    rmSync(folder, { recursive: true, force: true });
  }

  return { folder, origin, cert, env, requests, put, releaseNode, publishNode, close };
}
