import { expect, test } from 'vitest';
import {
  ensureVersionGreater,
  latestMarketplaceVersionFromReleasesBody,
} from './release-versions.ts';

test.each([
  ['1.0.3', '1.0.3', '1.0.4'],
  ['1.0.0', 'v1.2.9-rc.1', '1.2.10'],
  ['1.0.3-beta', '1.0.3', '1.0.4'],
  ['1.10.0', '1.9.9', '1.10.0'],
  ['v2.0.0', '1.9.9', 'v2.0.0'],
  ['', '1.0.3', ''],
  ['1.0.0', 'latest', '1.0.0'],
  ['1.0.0', undefined, '1.0.0'],
])('%j after %j is published as %j', (proposed, previous, expected) => {
  expect(ensureVersionGreater(proposed, previous)).toBe(expected);
});

test('the latest release is the first of the newest, not the highest', () => {
  const releases = [
    { version: '9.0.0' },
    { version: '2.0.0', created_at: '2026-01-01' },
    { version: ' 1.0.3 ', created_at: '2026-01-03' },
    { version: '1.0.4', created_at: '2026-01-03' },
    { version: ' ', created_at: '2026-01-04' },
    null,
  ];
  expect(latestMarketplaceVersionFromReleasesBody({ releases })).toBe('1.0.3');
  expect(latestMarketplaceVersionFromReleasesBody('<html>')).toBeUndefined();
});
