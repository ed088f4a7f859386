// An https package registry on loopback that serves one fake native package of an outside agent.
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCertificate } from '@kivostrell/desktop-runtime/server/certificate';
import { create } from 'tar';
import { writeFiles } from './sample-package.ts';

export const fakeAgentScript = '#!/bin/sh\necho "fake agent: --bare $*"\n';

/** The first folder of a request's path picks the behaviour: "good", "tampered", or a redirect. */
export async function startFakeRegistry() {
  const folder = mkdtempSync(join(tmpdir(), 'registry-'));
  writeFiles(folder, { 'package/claude': fakeAgentScript, 'package/other': 'unused' });
  const archive = await create({ gzip: true, cwd: folder }, ['package']).concat();
  const { key, cert } = createCertificate('localhost');
  const requests: string[] = [];
  const server = createServer({ key, cert }, ({ url = '' }, response) => {
    requests.push(url);
    const [, behaviour = '', ...rest] = url.split('/');
    const location = {
      moved: `/good/${rest.join('/')}`,
      loop: url,
      foreign: 'https://foreign.invalid/',
      plain: 'http://localhost/',
    }[behaviour];
    if (location) response.writeHead(302, { location }).end();
    else if (behaviour === 'good') response.end(archive);
    else if (behaviour === 'tampered') response.end(Buffer.concat([archive, Buffer.of(0)]));
    else response.writeHead(404).end();
  });
  await once(server.listen(0, 'localhost'), 'listening');
  const origin = `https://localhost:${(server.address() as AddressInfo).port}`;
  const certificateFile = join(folder, 'certificate.pem');
  writeFileSync(certificateFile, cert);
  return {
    cert,
    certificateFile,
    requests,
    close: () => void server.close(),
    /** Returns a file for `KIVOSTRELL_AGENT_SOURCES` with one source per behaviour. */
    writeSources(...behaviours: string[]): string {
      const sources = behaviours.map((name) => ({
        name,
        baseUrl: `${origin}/${name}`,
        allowedHosts: ['localhost'],
      }));
      const digest = createHash('sha512').update(archive).digest('base64');
      const integrity = { [`${process.platform}-${process.arch}`]: `sha512-${digest}` };
      const file = join(folder, 'sources.json');
      writeFileSync(file, JSON.stringify({ sources, integrity }));
      return file;
    },
  };
}
