import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getDotFolder } from '../core/paths.ts';
import { signAsrTicket } from './asr-ticket.ts';

beforeEach(async () => {
  vi.stubEnv('HOME', await useTemporaryUserData());
  vi.stubEnv('KIVOSTRELL_ASR_URL', 'wss://speech.test');
  vi.stubEnv('KIVO_HMAC_SECRET', 'secret');
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
});

test('the secret comes from the environment, else from a file that only its owner can read', () => {
  const expected = signAsrTicket('a');
  expect(expected).toEqual({
    url: expect.stringMatching(/^wss:\/\/speech.test\/v2\/asr\/stream\?ts=/),
  });
  const file = join(getDotFolder(), '.env');
  mkdirSync(getDotFolder(), { recursive: true });
  writeFileSync(file, 'EMBEDDED_FACTORY_SECRET=other', { mode: 0o600 });
  vi.stubEnv('KIVO_HMAC_SECRET', '"secret"');
  expect(signAsrTicket('a')).toEqual(expected);

  vi.stubEnv('KIVO_HMAC_SECRET', '');
  writeFileSync(file, 'EMBEDDED_FACTORY_SECRET="secret"');
  expect(signAsrTicket('a')).toEqual(expected);
  chmodSync(file, 0o644);
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(signAsrTicket('a')).toMatchObject({ __error: 'NOT_CONFIGURED' });
});

test('a ticket needs the one path, a service address and budget', () => {
  expect(signAsrTicket('b', '/v2/asr/stream/../x')).toMatchObject({ __error: 'INVALID_PATH' });
  signAsrTicket('b');
  vi.advanceTimersByTime(59_000);
  for (let n = 1; n < 30; n++) signAsrTicket('b');
  expect(signAsrTicket('b')).toMatchObject({ __error: 'RATE_LIMITED', retryAfterMs: 1000 });
  expect(signAsrTicket('c')).toHaveProperty('url');
  vi.advanceTimersByTime(1000);
  expect([signAsrTicket('b'), signAsrTicket('b')]).toMatchObject([
    { url: expect.any(String) },
    { __error: 'RATE_LIMITED' },
  ]);
  vi.stubEnv('KIVOSTRELL_ASR_URL', undefined);
  expect(signAsrTicket('c')).toMatchObject({ __error: 'NOT_CONFIGURED' });
});
