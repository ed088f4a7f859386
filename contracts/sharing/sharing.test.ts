import { expect, test } from 'vitest';
import { cpuMsOf } from '../../testing/cpu-time.ts';
import { buildInstallSetupContext, resolveInstallAction } from './install-plan.ts';
import { validateInstallResult } from './install-result.ts';
import { substituteConfigValues } from './placeholders.ts';
import type { ConfigurablePackage, KivoInstallContract } from './setup.ts';
import { createShareablePackage } from './shareable-package.ts';
import { generateImmutableSegments, validateSlotMarkers } from './slots.ts';

const manifest = { id: 'notes', name: 'Notes' };
const start = (id: string) => `<!-- @slot:start:${id} -->`;
const end = (id: string) => `<!-- @slot:end:${id} -->`;

test('a shared package holds no secrets, defaults, build hashes or history', () => {
  const config_fields = [
    { key: 'KEY', sensitive: true, default: 'sk&12' },
    { key: 'LONG', sensitive: true, default: 'sk&12-long' },
    { key: 'CITY', default: 'Paris' },
  ];
  const pkg = {
    manifest,
    html: 'sk&amp;12 sk&12 sk&12-long Paris',
    setup: { config_fields },
    prompt: { seed: 'notes', history: ['private'], seed_hash: 'h' },
    meta: { package_hash: 'h', built_at: 'now', dna_id: 'd' },
  };
  expect(createShareablePackage(pkg)).toEqual({
    manifest,
    html: '{{KEY}} {{KEY}} {{LONG}} Paris',
    setup: { config_fields: config_fields.map((field) => ({ ...field, default: undefined })) },
    prompt: { seed: 'notes' },
    meta: { dna_id: 'd' },
  });
  expect(createShareablePackage(pkg, { includeConfig: true }).html).toBe(pkg.html);
  expect(buildInstallSetupContext(pkg)).toMatchObject({
    html_hash: 'h',
    fields: [{}, {}, { key: 'CITY', sensitive: false, current_default: 'Paris' }],
  });
});

test('values are escaped and inserted literally', () => {
  const html = '{{URL}} {{ URL }} {{NONE}} <SCRIPT>"{{N}}"</script>';
  expect(substituteConfigValues(html, { URL: '$&{{N}}', NONE: null, N: 0 })).toEqual({
    html: '$&amp;{{N}} $&amp;{{N}} {{NONE}} <SCRIPT>"0"</script>',
    substituted: ['URL', 'N'],
    missing: ['NONE'],
    has_residual_placeholders: true,
    unsafe_context_keys: ['N'],
  });
});

test('a page of unclosed braces and tags is filled in linear time', () => {
  for (const opening of ['{{', '<script ', '<style>']) {
    const html = opening.repeat(100_000);
    expect(
      cpuMsOf(() => substituteConfigValues(html, {})),
      opening,
    ).toBeLessThan(1000);
  }
});

test('the install plan follows from the page and the setup', () => {
  const app_mode = 'template';
  const config_fields = [
    { key: 'A', auto_resolve: true },
    { key: 'B', default: 'b' },
    { key: 'C', required: true },
    { key: 'D' },
    { key: 'S', sensitive: true, required: true },
  ];
  const cases: [Partial<ConfigurablePackage>, object, string[]][] = [
    [{ html: '{{A}}' }, { action: 'install_direct' }, ['ORPHAN_PLACEHOLDER']],
    [{ html: ' ' }, { valid: false }, ['NO_RENDER_NO_DNA']],
    [
      { setup: { app_mode }, prompt: { seed: {} } },
      { action: 'generate_fresh' },
      ['TEMPLATE_NO_HTML', 'GENERATE_FROM_DNA'],
    ],
    [
      { html: 'x', setup: { app_mode, ai_tasks: [{ id: 'a' }, { id: 'b', required: false }] } },
      { action: 'complete_template', pending_tasks: [{ id: 'a' }] },
      ['TEMPLATE_NO_CONTRACT'],
    ],
    [
      { html: '{{A}}{{B}}{{C}}', setup: { config_fields } },
      {
        pending_config: [{ key: 'C' }, { key: 'B' }, { key: 'A' }],
        auto_resolvable_count: 1,
        user_input_required_count: 2,
      },
      ['UNUSED_CONFIG_FIELD', 'SENSITIVE_FIELDS_NEED_SETUP', 'READY_NO_CONTRACT'],
    ],
  ];
  for (const [pkg, plan, codes] of cases) {
    const diagnostics = codes.map((code) => ({ code }));
    expect(resolveInstallAction({ manifest, ...pkg })).toMatchObject({ ...plan, diagnostics });
  }
});

test('each broken marker structure gets one error', () => {
  const cases: [string, string][] = [
    [start('a') + start('a') + end('a'), 'Duplicate slot start marker: "a" (found 2 times)'],
    [start('a'), 'Slot "a" has @slot:start but no matching @slot:end'],
    [end('a'), 'Slot "a" has @slot:end but no matching @slot:start'],
    [end('a') + start('a'), 'Slot "a" has @slot:end before @slot:start'],
    [start('a') + start('b') + end('b') + end('a'), 'Slots "a" and "b" overlap or are nested'],
  ];
  for (const [html, error] of cases) expect(validateSlotMarkers(html).errors).toEqual([error]);
});

test('an install may change only slots, or in ready mode only placeholders', () => {
  const page = (content: string) => `<h1>Hi</h1>\n${start('a')}${content}${end('a')}`;
  const slots = [{ id: 'a', max_bytes: 20 }];
  const ready = '<p>{{NAME}}</p>';
  const contractOf = (mode: KivoInstallContract['mode'], html: string, own = slots) => ({
    mode,
    slots: own,
    immutable_segments: generateImmutableSegments(html, own, mode),
  });
  const asTemplate = [page(''), contractOf('template', page(''))] as const;
  const asReady = [ready, contractOf('ready', ready, [])] as const;
  const cases: [readonly [string, KivoInstallContract], string, string[]][] = [
    [asTemplate, page('<b>x</b>').replace('\n', '\r\n'), []],
    [asTemplate, page('').replace('Hi', 'Ho'), ['out_of_scope']],
    [asTemplate, page('<div>'), ['tag_imbalance']],
    [asTemplate, page('é'.repeat(11)), ['content_too_large']],
    [asTemplate, page('@SLOT:end:b'), ['marker_injection']],
    [asTemplate, '<h1>Hi</h1>\n', ['marker_boundary_changed']],
    [asReady, '<p>Ada</p>', []],
    [asReady, '<b>Ada</p>', ['out_of_scope']],
    [asReady, 'x<p>Ada</p>x', ['out_of_scope', 'out_of_scope']],
    [asReady, `<p>${start('a')}</p>`, ['marker_injection']],
  ];
  for (const [[template, contract], installed, types] of cases) {
    const { errors } = validateInstallResult(template, installed, contract);
    expect(
      errors.map(({ type }) => type),
      installed,
    ).toEqual(types);
  }
});
