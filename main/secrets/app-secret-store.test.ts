import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { stopAtEveryFileOperation } from '../../testing/failing-files.ts';
import { listDamagedFiles } from '../core/damage-reports.ts';
import {
  deleteAppSecret,
  hasAppSecret,
  hasLegacyEncryptedSecret,
  listSecretValues,
  migrateLegacyEncryptedSecret,
  readAppSecret,
  writeAppSecret,
} from './app-secret-store.ts';

let root = '';
let folder = '';
const warnings: string[] = [];

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'secrets-'));
  folder = join(root, 'app', 'secrets');
  mkdirSync(folder, { recursive: true });
  onTestFinished(() => rmSync(root, { recursive: true }));
  warnings.length = 0;
  vi.spyOn(console, 'warn').mockImplementation((text) => void warnings.push(text));
});

test('a secret round-trips, and its files reveal nothing to others', () => {
  for (const value of ['sk-key ✓\n', '']) {
    writeAppSecret(root, 'app', 'oauth.token', value);
    expect(readAppSecret(root, 'app', 'oauth.token')).toBe(value);
  }
  writeAppSecret(root, 'app', '..', 'above');
  expect(readAppSecret(root, 'app', '..')).toBe('above');
  expect(readdirSync(folder).sort()).toEqual(['_.v2.json', 'oauth.token.v2.json']);
  expect(readdirSync(root).sort()).toEqual(['.secret-store-key', 'app']);
  for (const file of [join(folder, '_.v2.json'), join(root, '.secret-store-key')]) {
    expect(statSync(file).mode & 0o777, file).toBe(0o600);
    expect(readFileSync(file, 'utf8')).not.toContain('above');
  }
  deleteAppSecret(root, 'app', '..');
  expect([readAppSecret(root, 'app', '..'), hasAppSecret(root, 'app', '..')]).toEqual([
    null,
    false,
  ]);
});

test('all keys can be listed, also those in a saved list of model routes', () => {
  writeAppSecret(root, 'app', 'token', 'AIza-of-an-app');
  const routes = [{ name: 'A long name of a route', apiKey: 'AIza-of-a-route' }, { apiKey: '' }];
  writeAppSecret(root, 'shell', 'routes', JSON.stringify(routes));
  expect(listSecretValues(root).sort()).toEqual(['AIza-of-a-route', 'AIza-of-an-app']);
});

test('legacy secrets are migrated and leave no plain text behind', () => {
  writeFileSync(join(folder, 'read.txt'), ' plain\n');
  writeFileSync(join(folder, 'written.txt'), 'old');
  writeFileSync(join(folder, 'system.enc'), 'sealed');
  expect(readAppSecret(root, 'app', 'read')).toBe(' plain\n');
  writeAppSecret(root, 'app', 'written', 'new');
  const hasSystem = () => [
    readAppSecret(root, 'app', 'system'),
    hasAppSecret(root, 'app', 'system'),
    hasLegacyEncryptedSecret(root, 'app', 'system'),
  ];
  expect(hasSystem()).toEqual([null, false, true]);
  const open = (bytes: Buffer) => `${bytes} opened`;
  expect(migrateLegacyEncryptedSecret(root, 'app', 'system', open)).toBe('sealed opened');
  expect(hasSystem()).toEqual(['sealed opened', true, false]);
  expect(readAppSecret(root, 'app', 'read')).toBe(' plain\n');
  expect(readdirSync(folder).every((name) => name.endsWith('.v2.json'))).toBe(true);
});

test('a tampered envelope reads as null, even next to a legacy plain-text file', () => {
  writeAppSecret(root, 'app', 'key', 'secret');
  const file = join(folder, 'key.v2.json');
  const envelope = JSON.parse(readFileSync(file, 'utf8'));
  const tag = Buffer.from(envelope.tag, 'base64');
  tag[0] = (tag[0] ?? 0) ^ 1;
  writeFileSync(file, JSON.stringify({ ...envelope, tag: tag.toString('base64') }));
  writeFileSync(join(folder, 'key.txt'), 'older');
  expect(readAppSecret(root, 'app', 'key')).toBeNull();
  expect(warnings).toHaveLength(1);
  expect(warnings[0]).toMatch(/^\[app-secret-store\] decrypt failed for app\/key: /);
});

test('a damaged envelope reads as null and is named; a missing one is not', () => {
  writeAppSecret(root, 'app', 'key', 'secret');
  writeFileSync(join(folder, 'key.v2.json'), '');
  expect(['key', 'unset'].map((key) => readAppSecret(root, 'app', key))).toEqual([null, null]);
  expect(warnings).toEqual(['[app-secret-store] cannot read app/key: its file is damaged']);
});

test('a damaged master key is never replaced', () => {
  const key = Buffer.alloc(32, 7).toString('base64');
  const keyFile = join(root, '.secret-store-key');
  for (const damaged of [key.slice(0, -1), Buffer.alloc(31).toString('base64'), '']) {
    writeFileSync(keyFile, damaged);
    expect(() => writeAppSecret(root, 'app', 'key', 'value'), damaged).toThrow(
      /^EEXIST: .* is damaged/,
    );
    expect(readFileSync(keyFile, 'utf8')).toBe(damaged);
    expect(listDamagedFiles()).toContainEqual({ kind: 'secret-key', path: keyFile });
  }
  expect(existsSync(join(folder, 'key.v2.json'))).toBe(false);
  writeFileSync(keyFile, `${key}\n`);
  writeAppSecret(root, 'app', 'key', 'value');
  expect(readAppSecret(root, 'app', 'key')).toBe('value');
});

test('after a write that failed on a full disk, the next one succeeds', async () => {
  const stops = await stopAtEveryFileOperation({
    faults: ['disk-full', 'disk-error'],
    prepare() {},
    run: () => writeAppSecret(process.env.KIVOSTRELL_USER_DATA_DIR ?? '', 'app', 'key', 'lost'),
    check() {
      const store = process.env.KIVOSTRELL_USER_DATA_DIR ?? '';
      writeAppSecret(store, 'app', 'key', 'value');
      expect(readAppSecret(store, 'app', 'key')).toBe('value');
    },
  });
  expect(stops).toBeGreaterThan(5);
});
