import { expect, test } from 'vitest';
import type { KivoAppEntry } from '../../store/apps/app-entry.ts';
import { buildAuditCsvFilename, exportAuditRowsToCsv } from './audit-format.ts';
import {
  buildShareChoice,
  countdownBadgeLabel,
  isLoopbackLink,
  suggestShareMode,
} from './share-rules.ts';

test('visitors may save if the app is made for several people, unless the user chooses otherwise', () => {
  const modes = [undefined, { share_mode: 'readonly' }, { share_mode: 'collab' }].map((sharing) =>
    suggestShareMode({ package: { manifest: { id: 'a', sharing } } } as KivoAppEntry),
  );
  expect(modes).toEqual(['readonly', 'readonly', 'collab']);
});

test('a choice leaves out a blank PIN and the lifetime that the relay decides', () => {
  const shareMode = 'private-only';
  expect(buildShareChoice({ shareMode, ttlId: 'never', pin: '  ' })).toStrictEqual({ shareMode });
  expect(buildShareChoice({ shareMode, ttlId: '7d', pin: ' 12 ' })).toStrictEqual({
    shareMode,
    ttlMs: 604_800_000,
    pin: '12',
  });
});

test.each([
  [0, 'over'],
  [30, '0m left'],
  [3599, '59m left'],
  [3600, '1:00 left'],
  [90_300, '25:05 left'],
])('%i seconds read as %s', (seconds, label) => {
  expect(countdownBadgeLabel(seconds * 1000, 0, { suffix: 'left', expired: 'over' })).toBe(label);
});

test('only loopback hosts count as loopback', () => {
  const loopback = ['127.0.0.1', '[::1]', 'localhost', 'code.localhost'];
  const hosts = [...loopback, '192.168.1.4', '127.example.com'];
  expect(hosts.filter((host) => isLoopbackLink(`http://${host}:80/code/`))).toEqual(loopback);
});

test('the CSV quotes its cells, and a visitor cannot put a formula in it', () => {
  const common = { app_id: 'a', shortcode: 'c', session_id: 's', visitor_ip_hint: null };
  const csv = exportAuditRowsToCsv([
    { ...common, ts: 0, method: '@x', key: '=LINK("a",1)', status: 'error', error: '-1\n2' },
    { ...common, ts: 5, method: 'loadData', key: null, status: 'ok', error: null },
  ]);
  expect(
    csv,
  ).toBe(`ts_iso,ts_epoch_ms,method,key,status,error,session_id,shortcode,app_id,visitor_ip_hint
1970-01-01T00:00:00.000Z,0,'@x,"'=LINK(""a"",1)",error,"'-1\n2",s,c,a,
1970-01-01T00:00:00.005Z,5,loadData,,ok,,s,c,a,
`);
  expect(buildAuditCsvFilename('../a', new Date(2024, 0, 1))).toBe('share-audit-___a-20240101.csv');
});
