import { expect, test } from 'vitest';
import { sanitizeFileName } from './file-name.ts';

test('a file name from outside becomes a safe base name', () => {
  const cases = [
    ['🚀 Q4 季度报告.pdf', '🚀 Q4 季度报告.pdf'],
    ['foo/bar\\file.txt', 'file.txt'],
    ['a<b>c:d"e|f?g*h.txt', 'a_b_c_d_e_f_g_h.txt'],
    ['a\0b\u009fc.txt', 'abc.txt'],
    // Shown as "invoiceexe.pdf".
    ['invoice\u202efdp.exe', 'invoicefdp.exe'],
    ['..hidden.txt', '_hidden.txt'],
    ['   ', 'attachment.bin'],
    [`${'a'.repeat(119)}🚀`, 'a'.repeat(119)],
    [`${'a'.repeat(120)}.pdf`, `${'a'.repeat(116)}.pdf`],
  ];
  for (const [name = '', safe] of cases) expect(sanitizeFileName(name, 'linux')).toBe(safe);
});

test('on Windows it is also a name that other programs can use', () => {
  const cases = [
    ['aux.JS', 'aux_.JS'],
    ['CON', 'CON_'],
    ['console.log', 'console.log'],
    ['Invoice No. 5.', 'Invoice No. 5_'],
  ];
  for (const [name = '', safe] of cases) expect(sanitizeFileName(name, 'win32')).toBe(safe);
});
