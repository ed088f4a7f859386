import type { Page } from 'playwright-core';

/** The size of a PNG and its colours at these points, decoded by the given page. */
export function coloursAt(page: Page, png: Uint8Array, places: [x: number, y: number][]) {
  const address = `data:image/png;base64,${Buffer.from(png).toString('base64')}`;
  return page.evaluate(
    async ({ address, places }) => {
      const image = new Image();
      image.src = address;
      await image.decode();
      const { width, height } = image;
      const canvas = new OffscreenCanvas(width, height).getContext('2d');
      canvas?.drawImage(image, 0, 0);
      const colours = places.map(([x, y]) =>
        canvas?.getImageData(x, y, 1, 1).data.slice(0, 3).join(' '),
      );
      return { colours, size: [width, height] };
    },
    { address, places },
  );
}
