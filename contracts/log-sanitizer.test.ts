import { expect, test } from 'vitest';
import { cpuMsOf } from '../testing/cpu-time.ts';
import { sanitizeLogContent, sanitizeLogLines } from './log-sanitizer.ts';

const run = 'a-B_3'.repeat(4);
const token = `eyJ${run}`;

test('secrets and personal data are replaced by their markers, and the rest is kept', () => {
  const cases: [string, string][] = [
    [
      'see https://a.b/c and v1.2.3, id 123456789012',
      'see https://a.b/c and v1.2.3, id 123456789012',
    ],
    ['get https://me:pw@host.io/x?y=1 now', 'get [URL_CRED] now'],
    ['x@y.com http://a:b@c', '[EMAIL] [URL_CRED]'],
    // No word boundary before the scheme
    ['1http://me:pw@host.io/x', '1http://me:[EMAIL]/x'],
    ['-a.b@c.d-e.com. root@localhost', '-[EMAIL]. root@localhost'],
    ['a@b.co-@x.com', '[EMAIL][EMAIL]'],
    ['a@b.co/10.0.0.1/555-123-4567', '[EMAIL]/[IP]/[PHONE]'],
    ['1.2.3.4.5 999.999.999.999', '[IP].5 [IP]'],
    ['paid 1234-5678-9012-3456 or 1234567890123456', 'paid [CARD] or [CARD]'],
    ['/Users/ann/x /Users/ann', '/Users/[USER]/x /Users/[USER]'],
    ['HOME=/home/ann at "/home/ann/x"', 'HOME=/home/[USER] at "/home/[USER]/x"'],
    ['c:\\users\\ann\\x C:\\Windows\\x', 'C:\\Users\\[USER]\\x C:\\Windows\\x'],
    ['"C:\\Users\\ann" in C:\\Users\\ann', '"C:\\Users\\[USER]\\" in C:\\Users\\[USER]\\'],
    ['file:///C:/Users/Ann Lee/x', 'file:///C:\\Users\\[USER]\\x'],
    [`${token}.b.c- ${token}.b eyJa.b.c`, `[JWT]- ${token}.b eyJa.b.c`],
    [`Bearer ${token}.b.c`, 'Bearer [JWT]'],
    [`Bearer ${run}/+= Bearer short`, '[BEARER] Bearer short'],
    [
      `sk-ant-${run} sk-${run}${run} key_${run} AIza${run}${run}`,
      Array(4).fill('[API_KEY]').join(' '),
    ],
    [
      `sk-ant-${run.slice(1)} sk-${run} my_key_${run}`,
      `sk-ant-${run.slice(1)} sk-${run} my_key_${run}`,
    ],
  ];
  for (const [text, clean] of cases) {
    expect(sanitizeLogContent(text)).toBe(clean);
    expect(sanitizeLogContent(clean)).toBe(clean);
  }
});

test('a multi-line key block is redacted, except in line-by-line mode', () => {
  const block = (lineEnd: string) =>
    ['-----BEGIN RSA PRIVATE KEY-----', 'MIIE', '-----END KEY-----'].join(lineEnd);
  expect(sanitizeLogContent(`a ${block('\n')} b ${block('\n')}`)).toBe('a [PEM_KEY] b [PEM_KEY]');
  expect(sanitizeLogLines(block('\n'))).toBe(block('\n'));
  expect(sanitizeLogLines(`${block('\\n')}\na@b.co\r\n`)).toBe('[PEM_KEY]\n[EMAIL]\r\n');
});

test('secrets are found in the texts of JSON lines, whatever escapes surround them', () => {
  const secrets = [`sk-ant-${run}`, `${token}.b.c`, '1234-5678-9012-3456', '555-123-4567'];
  const text = ['at C:\\Users\\ann\\app.js', ...secrets].join('\n');
  const clean = 'at C:\\Users\\[USER]\\app.js\n[API_KEY]\n[JWT]\n[CARD]\n[PHONE]';
  const quoted = (message: string) => JSON.stringify({ message });
  const line = quoted(text);
  expect(sanitizeLogLines(`${line}\n${line}`)).toBe(`${quoted(clean)}\n${quoted(clean)}`);

  // A record that quotes JSON, and a line that is cut: the markers count, not the escapes.
  for (const other of [quoted(line), `failed: ${line}`, line.slice(0, -1)]) {
    const result = sanitizeLogLines(other);
    expect(result).toContain('[USER]');
    for (const secret of ['ann', ...secrets]) expect(result).not.toContain(secret);
  }
  expect(sanitizeLogLines('{"phone":5551234567, "size":12}')).toBe('{"phone":"[PHONE]","size":12}');
  expect(sanitizeLogLines('{"size": 12}')).toBe('{"size": 12}');
});

test('a 5 MiB line is sanitized in linear time', () => {
  const units = [
    'a.',
    'C:\\Users\\a ',
    '\\n',
    'b:c,',
    'a://b:c,',
    'a@',
    'eyJ-',
    '-----BEGIN A-----',
    'sk-ant-',
    '1.',
  ];
  for (const unit of units) {
    const line = unit.repeat((5 * 1024 * 1024) / unit.length);
    // Takes about 100 ms; a quadratic search takes minutes.
    expect(
      cpuMsOf(() => sanitizeLogContent(line)),
      unit,
    ).toBeLessThan(5_000);
  }
});
