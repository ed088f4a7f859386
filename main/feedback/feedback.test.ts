import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startFeedbackService } from '../../testing/services/feedback.ts';
import { serveOnLoopback } from '../../testing/services/serve.ts';
import { bundleFeedbackLogs } from './bundle.ts';
import { maskDump } from './mask-dump.ts';
import { postReport, uploadFeedbackLogs } from './service-client.ts';

test('a bundle meets its cap by leaving out whole files, lowest priority first', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bundle-'));
  mkdirSync(join(folder, 'pending'));
  const files = {
    'other.log': 'text',
    'pending/large.dmp': randomBytes(12_000),
    'pending/small.dmp': randomBytes(1_000),
    'renderer-console.jsonl': 'x'.repeat(40_000),
    'boot.log': 'text',
    'boot-rotated.log': 'removed after the listing',
    'boot.log.1': 'ignored',
    'empty.log': '',
    'kivoagent-stderr.1.gz': 'not gzip',
    'kivoagent-stderr.jsonl': 'text',
  };
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  const { data, manifest } = await bundleFeedbackLogs({
    logsDir: folder,
    crashDir: folder,
    sanitize: (text) => {
      rmSync(join(folder, 'boot-rotated.log'), { force: true });
      return text;
    },
    maxBundleBytes: 10_000,
    appMetadata: { version: '1', platform: 'linux', locale: 'en' },
  });
  expect(data.length).toBeLessThanOrEqual(10_000);
  expect([manifest.files.map(({ name }) => name), manifest.truncated_files]).toEqual([
    ['logs/kivoagent-stderr.jsonl', 'logs/boot.log', 'crash-dumps/small.dmp'],
    [
      'logs/kivoagent-stderr.1.gz',
      'logs/boot-rotated.log',
      'logs/renderer-console.jsonl',
      'logs/other.log',
      'crash-dumps/large.dmp',
    ],
  ]);
});

test('each way an upload can fail has its code', async () => {
  const service = await startFeedbackService();
  const silent = await serveOnLoopback(() => new Promise(() => {}));
  const metadata = { appVersion: '1', platform: 'linux', locale: 'en' };
  const upload = (serverBaseUrl: string, timeoutMs?: number) =>
    uploadFeedbackLogs(new Uint8Array(100), metadata, { serverBaseUrl, timeoutMs }).then(
      () => 'stored',
      (error) => error.code,
    );
  const cases = [
    [{ '/v1': 401 }, 100, 'E_SIGN_FAILED'],
    [{ '/v1': 200 }, 100, 'E_SIGN_FAILED'],
    [{}, 99, 'E_TOO_LARGE'],
    [{ '/storage': 403 }, 100, 'E_PUT_FAILED'],
    [{}, 100, 'stored'],
  ] as const;
  for (const [refusals, maxBytes, outcome] of cases) {
    Object.assign(service, { refusals, maxBytes });
    expect(await upload(service.url)).toBe(outcome);
  }
  expect(service.bundles).toHaveLength(1);
  expect(await upload(silent.url, 50)).toBe('E_TIMEOUT');
  await Promise.all([service.close(), silent.close()]);
  expect(await upload(service.url)).toBe('E_NETWORK');
});

test('logs and reports reach the service through the configured proxy', async () => {
  const service = await startFeedbackService();
  const proxy = createServer().on('connect', (_request, client) => {
    const server = connect(Number(new URL(service.url).port), '127.0.0.1');
    client.write('HTTP/1.1 200 OK\r\n\r\n');
    pipeline(client, server, client, () => {});
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    proxy.close();
    proxy.closeAllConnections();
    await service.close();
  });
  vi.stubEnv('HTTP_PROXY', `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  vi.stubEnv('NO_PROXY', '');
  const serverBaseUrl = 'http://feedback.test';
  const metadata = { appVersion: '1', platform: 'linux', locale: 'en' };
  await uploadFeedbackLogs(new Uint8Array(100), metadata, { serverBaseUrl });
  await postReport({ text: 'Ä list', metadata: {} }, serverBaseUrl);
  expect(service.bundles).toHaveLength(1);
  expect(service.reports).toMatchObject([{ text: 'Ä list' }]);
});

test('secrets in a crash dump are overwritten without moving any other byte', () => {
  const dump = (...secrets: string[]) =>
    Buffer.from(`MDMP\xff\0MY_API_KEY=${secrets.join('\0\xfe')}\0`, 'latin1');
  const secrets = ['short', `sk-${'a'.repeat(30)}`, 'someone@example.org', 'AIza-of-the-user'];
  expect(maskDump(dump(...secrets), ['AIza-of-the-user'])).toEqual(
    dump(...secrets.map((one) => '*'.repeat(one.length))),
  );
});
