import { X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { createCertificate } from '@kivostrell/desktop-runtime/server/certificate';
import { expect, onTestFinished, test, vi } from 'vitest';
import { trustSystemAuthorities } from './system-authorities.ts';

test.runIf(process.platform === 'linux')(
  'a server is trusted if only the system knows its authority',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'authorities-'));
    const { key, cert } = createCertificate('localhost');
    writeFileSync(join(folder, 'system.pem'), cert);
    vi.stubEnv('SSL_CERT_FILE', join(folder, 'system.pem'));
    vi.stubEnv('NODE_USE_SYSTEM_CA', undefined);
    const server = createServer({ key, cert }, (_request, response) => void response.end('read'));
    await once(server.listen(0), 'listening');
    const before = getCACertificates('default');
    onTestFinished(() => {
      setDefaultCACertificates(before);
      server.close();
      rmSync(folder, { recursive: true });
    });
    const read = async () =>
      (await fetch(`https://localhost:${(server.address() as AddressInfo).port}`)).text();

    await expect(read()).rejects.toThrow('fetch failed');
    await trustSystemAuthorities();
    expect(await read()).toBe('read');
    const fingerprintOf = (authority: string) => new X509Certificate(authority).fingerprint256;
    const trusted = new Set(getCACertificates('default').map(fingerprintOf));
    expect(before.filter((one) => !trusted.has(fingerprintOf(one)))).toEqual([]);
  },
);
