import { createCanvas } from '@napi-rs/canvas';
import { imageDimensionsFromData } from 'image-dimensions';
import { expect, test } from 'vitest';
import { fitImage } from './fit-image.ts';

test('a photo that lies on its side is turned upright, also if it is small', async () => {
  const jpeg = createCanvas(60, 40).toBuffer('image/jpeg');
  const exif = Buffer.concat([
    Buffer.from('ffe10022', 'hex'),
    Buffer.from('Exif\0\0MM\0*'),
    // One entry: the orientation, a quarter turn clockwise.
    Buffer.from('00000008000101120003000000010006000000000000', 'hex'),
  ]);
  const photo = Buffer.concat([jpeg.subarray(0, 2), exif, jpeg.subarray(2)]);
  const { data } = await fitImage({ mediaType: 'image/jpeg', data: photo.toString('base64') });
  expect(imageDimensionsFromData(Buffer.from(data, 'base64'))).toMatchObject({
    width: 40,
    height: 60,
  });
});
