import { expect, test } from 'vitest';
import { validateAgentScheduleRequest } from './agent-schedule.ts';
import { normalizeClipboardWriteInput } from './clipboard.ts';
import { mimeTypeForExtension, validateFileWriteContent } from './file-content.ts';
import { checkNetworkAccess, validateWebSocketUrl } from './network.ts';
import { clampResourceLimits, resolveResourceLimits } from './resource-limits.ts';

test('an app reaches only the networks that it declares', () => {
  const all = ['network', 'local_network', 'lan_network'];
  const cases: [string, string[], string | undefined][] = [
    ['169.254.1.1', all, 'Blocked address: 169.254.1.1 (always blocked)'],
    ['example.com', ['network'], undefined],
    ['example.com', all.slice(1), 'App does not declare "network" capability'],
    [
      'LOCALHOST',
      ['network', 'lan_network'],
      'Localhost access requires "local_network" capability',
    ],
    ['127.0.0.1', all, undefined],
    ['nas.local', ['network'], 'Private LAN access requires "lan_network" capability'],
    ['172.31.0.1', ['network'], 'Private LAN access requires "lan_network" capability'],
    ['172.32.0.1', ['network'], undefined],
  ];
  for (const [host, capabilities, reason] of cases) {
    expect(checkNetworkAccess(host, capabilities).reason, host).toBe(reason);
  }
  expect(validateWebSocketUrl('wss://a.example:8443/x')).toEqual({
    valid: true,
    parsedUrl: { protocol: 'wss:', hostname: 'a.example', port: '8443', pathname: '/x' },
  });
  expect(validateWebSocketUrl('http://a')).toEqual({
    valid: false,
    error: 'Invalid protocol "http:" — must be ws: or wss:',
  });
});

test('requested limits are clamped, and non-numeric values are reported', () => {
  const requested = { invoke_rate_per_sec: 9999, notification_rate_per_min: 'many', other: 1 };
  expect(clampResourceLimits(requested)).toEqual({
    valid: false,
    issues: [
      {
        severity: 'warning',
        field: 'invoke_rate_per_sec',
        message: 'invoke_rate_per_sec 9999 exceeds upper bound 500 — clamped',
        requested: 9999,
        applied: 500,
      },
      {
        severity: 'error',
        field: 'notification_rate_per_min',
        message: 'notification_rate_per_min must be a finite number',
      },
    ],
    clamped: { invoke_rate_per_sec: 500 },
  });
  expect(resolveResourceLimits(requested)).toEqual({
    ...resolveResourceLimits(),
    invokeRatePerSec: 500,
  });
});

test('a scheduled job is rejected with its first error', () => {
  const job = { cron: '0 8 * * 1', prompt: 'look', responseMode: 'kivoapp_push' };
  const timed = { ...job, cron: undefined, fireAt: '2026-05-01T08:00:00+08:00' };
  const preauth = { tool_name: 'a', schema_hash: 'a'.repeat(64), side_effect_tag: 'b' };
  const cases: [unknown, string | undefined][] = [
    [job, undefined],
    [{ ...timed, context: {}, preauth: [preauth] }, undefined],
    [{ ...job, cron: undefined }, 'Either "cron" or "fireAt" must be provided'],
    [{ ...job, cron: 5 }, '"cron" and "fireAt" must be strings when provided'],
    [{ ...job, fireAt: timed.fireAt }, '"cron" and "fireAt" are mutually exclusive'],
    [{ ...job, prompt: ' ' }, '"prompt" must be a non-empty string'],
    [
      { ...job, cron: '0 8 * *' },
      '"cron" must be a 5-field cron expression (min hour dom mon dow)',
    ],
    [
      { ...timed, fireAt: '2026-05-01T08:00:00' },
      '"fireAt" must be an ISO 8601 datetime with timezone (e.g. "2026-05-01T08:00:00Z" or "2026-05-01T08:00:00+08:00")',
    ],
    [{ ...job, context: [] }, '"context" must be a plain object if provided'],
    [
      { ...job, preauth: [preauth, { ...preauth, schema_hash: 'A'.repeat(64) }] },
      '"preauth[1].schema_hash" must be a lowercase hex sha256 digest',
    ],
  ];
  for (const [request, error] of cases) {
    expect(validateAgentScheduleRequest(request).error).toBe(error);
  }
});

test('file content has a known encoding and a bounded size', () => {
  const cases: [{ content?: unknown; encoding?: string }, string | undefined][] = [
    [{ content: '' }, undefined],
    [{}, 'content is required'],
    [{ content: 'a', encoding: 'utf8' }, 'encoding must be "utf-8" or "base64"'],
    [{ content: 'é'.repeat(27_000_000) }, 'content size 51.5MB exceeds 50MB limit'],
    [{ content: 'a'.repeat(60_000_000), encoding: 'base64' }, undefined],
  ];
  for (const [request, error] of cases) expect(validateFileWriteContent(request)).toBe(error);
  expect(['.PNG', 'png', 'constructor'].map(mimeTypeForExtension)).toEqual([
    'image/png',
    'application/octet-stream',
    'application/octet-stream',
  ]);
});

test('the clipboard takes a text or a PNG image', () => {
  const image = (imagePngBase64: string) => ({ imagePngBase64, text: 't' });
  const cases: [unknown, unknown][] = [
    ['a', { kind: 'text', text: 'a' }],
    [image(' '), { kind: 'text', text: 't' }],
    [
      image('data:image/png;base64,QUJD\nRA=='),
      { kind: 'image', imagePngBase64: 'QUJDRA==', byteLength: 4 },
    ],
    [
      image('data:image/gif;base64,QUJD'),
      'PNG clipboard payload must be a data:image/png;base64 URI',
    ],
    [image('QUJ'), 'PNG clipboard payload is not valid base64'],
    [image('A'.repeat(50_000_000)), 'PNG clipboard payload exceeds 32MB limit'],
    [{}, 'Clipboard payload must be a text or a PNG image'],
  ];
  for (const [input, expected] of cases) {
    const run = () => normalizeClipboardWriteInput(input);
    if (typeof expected === 'string') expect(run).toThrow(expected);
    else expect(run()).toEqual(expected);
  }
});
