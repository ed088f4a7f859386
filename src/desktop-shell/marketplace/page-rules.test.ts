import { expect, test } from 'vitest';
import type { MarketplaceInstallProgress } from '../../../contracts/marketplace/records.ts';
import type { FamilyDetail } from '../../store/marketplace-store.ts';
import { translators } from '../../texts/catalog.ts';
import { appBranchChoices } from './editor/branch-choices.ts';
import { findImageProblem } from './editor/publish-main-copy.ts';
import { smsErrToMessage } from './native/account/sms-errors.ts';
import { placeStars, sortVariants, variantSummary } from './native/family/family-facts.ts';
import { formatInstallProgressMetrics, installProgressLabel } from './native/format.ts';
import { bumpPatch } from './native/publish/publish-rules.ts';
import { shade, tileColor } from './native/tile-color.ts';

const t = translators.en;

/** Every variant but `empty` has one release. */
function familyOf(rows: [id: string, day: number, parent?: string, changelog?: string][]) {
  // In local time, or the shown date depends on the time zone.
  const timeOf = (day: number) => `2026-05-0${day}T12:00:00`;
  const releaseOf = (id: string, day: number, changelog?: string) => ({
    release_id: `${id}-1`,
    version: '1.0.0',
    created_at: timeOf(day),
    changelog,
    artifact_sha256: '',
    manifest_app_id: 'app',
  });
  return {
    family: {
      family_id: 'f',
      title: 'App',
      created_by: 'root',
      root_variant_id: 'root',
      dna_id: 'd',
    },
    variants: rows.map(([id, day, parent_variant_id]) => ({
      variant_id: id,
      author_id: id,
      created_at: timeOf(day),
      parent_variant_id,
      current_release_id: id === 'empty' ? null : `${id}-1`,
      forked_from_release_id: null,
      status: id === 'gone' ? 'removed' : 'active',
    })),
    releasesByVariant: new Map(
      rows.map(([id, day, , changelog]) => [
        id,
        id === 'empty' ? [] : [releaseOf(id, day, changelog)],
      ]),
    ),
  } satisfies FamilyDetail;
}

const detail = familyOf([
  ['new', 4, undefined, ' Dark mode '],
  ['root', 5],
  ['empty', 2, 'new'],
  ['gone', 2, 'unknown', '  '],
]);

test('the tree lists the root first, and joins each fork to its parent', () => {
  expect(
    sortVariants(detail).map((one) => [one.variant_id, variantSummary(detail, one, 'en')]),
  ).toEqual([
    ['root', 'Updated May 5, 2026'],
    ['empty', 'Maintained by empty, no releases'],
    ['gone', 'Updated May 2, 2026'],
    ['new', 'Dark mode'],
  ]);
  const show = (point?: { x: number; y: number }) =>
    point && [point.x, point.y].map(Math.round).join();
  expect(placeStars(detail).map(({ at, from }) => [show(from), show(at)])).toEqual([
    ['230,230', '230,70'],
    ['230,70', '369,310'],
    [undefined, '91,310'],
  ]);
});

test('the editor offers the other active variants, unless their current release was ignored', () => {
  const offered = (familyId: string, ignoredKeys: string[]) => {
    const lineage = { familyId, variantId: 'root', releaseId: 'root-1' };
    const [, ...incoming] = appBranchChoices({ lineage, detail }, ignoredKeys, t);
    return incoming.map(({ id, sublabel, disabled }) => [id, sublabel, disabled]);
  };
  const empty = ['empty', 'unmerged', true];
  expect(offered('f', ['new:new-0'])).toEqual([['new', 'unmerged v1.0.0', false], empty]);
  expect(offered('f', ['new:new-1'])).toEqual([empty]);
  expect(offered('another', [])).toEqual([]);
});

test.each<[Partial<MarketplaceInstallProgress>, string, string]>([
  [
    { percent: null, downloaded_bytes: 1023 },
    'Downloading',
    '1023 B / unknown · calculating speed',
  ],
  [
    { downloaded_bytes: 1024, total_bytes: 5 * 2 ** 30, speed_bps: 2 ** 20 },
    'Downloading 43%',
    '1.0 KB / 5120.0 MB · 1.0 MB/s',
  ],
  [{ speed_bps: 0 }, 'Downloading 43%', 'calculating speed'],
  [{ phase: 'install', downloaded_bytes: 1 }, 'Installing 43%', ''],
])('the progress %j reads %j', (fields, label, metrics) => {
  const progress = {
    release_id: 'r',
    phase: 'download' as const,
    percent: 42.6,
    message: '',
    ...fields,
  };
  expect([installProgressLabel(progress, t), formatInstallProgressMetrics(progress, t)]).toEqual([
    label,
    metrics,
  ]);
});

test('an update proposes the next patch of a version with three parts', () => {
  expect(['1.0.9', '2.3.4-beta', '1.2', '1.2.x'].map(bumpPatch)).toEqual([
    '1.0.10',
    '2.3.5',
    '1.2',
    '1.2.x',
  ]);
});

test('a tile takes only a plain colour from a package', () => {
  expect([tileColor('#aBc123'), tileColor('abc'), tileColor(undefined, '', '?')]).toEqual([
    '#aBc123',
    '#EF5B8D',
    '#5BC2EF',
  ]);
  expect([shade('#5B8DEF', 12), shade('#5B8DEF', -18)]).toEqual(['#6f9bf1', '#4b74c4']);
});

test("the service's code outranks the status of an SMS failure, and both its message", () => {
  const failures = [
    { code: 'CAPTCHA_FAILED', status: 429 },
    { code: 'constructor', status: 401 },
    { status: 0 },
  ];
  expect(
    failures.map((fields) => smsErrToMessage({ ok: false, error: 'offline', ...fields }, t)),
  ).toEqual(['Captcha incorrect, please retry', 'Code is incorrect or expired', 'offline']);
});

test('a preview image is a PNG, JPEG or WebP of at most 10 MiB', () => {
  const files = [
    { type: 'image/png', size: 10_485_760 },
    { type: 'image/png', size: 10_485_761 },
    { type: 'image/gif', size: 1 },
  ];
  expect(files.map(findImageProblem)).toEqual([
    undefined,
    'marketEditor.imageSize',
    'marketEditor.imageType',
  ]);
});
