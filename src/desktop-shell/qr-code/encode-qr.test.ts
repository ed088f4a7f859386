import jsqr from 'jsqr';
import { expect, test } from 'vitest';
import { encodeQR, generateQRModules, type ModuleMatrix } from './encode-qr.ts';

const capacities = [
  17, 32, 53, 78, 106, 134, 154, 192, 230, 271, 321, 367, 425, 458, 520, 586, 644, 718, 792, 858,
];

function decode(modules: ModuleMatrix) {
  const [scale, margin] = [3, 4];
  const side = (modules.length + 2 * margin) * scale;
  const pixels = new Uint8ClampedArray(side * side * 4).map((_, at) => {
    const [x, y] = [(at >> 2) % side, (at >> 2) / side].map((n) => Math.floor(n / scale) - margin);
    return modules[y]?.[x] && at % 4 !== 3 ? 0 : 255;
  });
  const { data, version } = jsqr.default(pixels, side, side) ?? {};
  return { data, version };
}

const textOf = (length: number) =>
  Array.from({ length }, (_, at) => String.fromCharCode(33 + ((at * at + 7 * at) % 94))).join('');

test('an independent decoder reads the shortest and the longest text of each version', () => {
  const cases = capacities.flatMap((capacity, at) =>
    [(capacities[at - 1] ?? -1) + 1, capacity].map((length) => [textOf(length), at + 1] as const),
  );
  for (const [data, version] of [...cases, ['分享这个应用', 2] as const]) {
    expect(decode(encodeQR(data)), `${data.length} characters`).toEqual({ data, version });
  }
});

test('a text that is too long has no symbol', () => {
  expect(generateQRModules(textOf(859))).toEqual([]);
});
