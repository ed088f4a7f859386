import { expect, test } from 'vitest';
import { formatSize, getFileTypeInfo } from './file-types.tsx';

test('a file shows its type by the last extension', () => {
  const cases: [name: string, label: string, color: string][] = [
    ['Report.PDF', 'PDF', '#E53E3E'],
    ['slides.pptx', 'PPTX', '#C05621'],
    ['backup.tar.gz', 'GZ', '#975A16'],
    ['.profile', 'FILE', '#A0AEC0'],
    ['Makefile', 'FILE', '#A0AEC0'],
    ['notes.kivo', 'KIVO', 'var(--kivo-accent, #30D158)'],
  ];
  for (const [name, label, color] of cases) {
    expect(getFileTypeInfo(name), name).toMatchObject({ label, color });
  }
});

test('sizes are written in B, KB and MB', () => {
  const sizes = [0, 1023, 1024, 1536, 1024 ** 2, 5 * 1024 ** 3].map(formatSize);
  expect(sizes).toEqual(['0 B', '1023 B', '1.0 KB', '1.5 KB', '1.0 MB', '5120.0 MB']);
});
