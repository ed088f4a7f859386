import { expect, test } from 'vitest';
import { decodeValue, encodeValue } from './page-storage.ts';

test('a photo that is too large to be copied becomes empty, and the rest of its record stays', async () => {
  const room = { chars: 100, isPartial: false };
  const photo = new Blob(['x'.repeat(200)], { type: 'image/png' });
  const record = { photo, name: 'Tea', pixels: new Uint8Array([1, 2]), taken: new Date(0) };
  const copy = decodeValue(await encodeValue(record, room)) as typeof record;
  expect(copy).toEqual({ ...record, photo: expect.any(Blob) });
  expect([copy.photo.size, copy.photo.type, room.isPartial]).toEqual([0, 'image/png', true]);
});
