import { expect, test } from 'vitest';
import { latestMarketplaceVersionFromReleasesBody } from './release-versions.ts';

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
