interface SparseBlackFrameOptions {
  /** A color byte above this value is not black. */
  blackPixelValue?: number;
  sampleStridePixels?: number;
  minNonBlackSamples?: number;
  minNonBlackRatio?: number;
}

/** Whether a frame of four bytes per pixel is black, or nearly so, judged by a sparse sample. */
export function isSparseBitmapBlack(
  pixels: Uint8Array,
  {
    blackPixelValue = 5,
    sampleStridePixels = 16,
    minNonBlackSamples = 13,
    minNonBlackRatio = 0.05,
  }: SparseBlackFrameOptions = {},
): boolean {
  let samples = 0;
  let nonBlack = 0;
  for (let at = 0; at + 2 < pixels.length; at += sampleStridePixels * 4) {
    samples++;
    const brightest = Math.max(pixels[at] ?? 0, pixels[at + 1] ?? 0, pixels[at + 2] ?? 0);
    if (brightest > blackPixelValue) nonBlack++;
  }
  const needed = Math.max(minNonBlackSamples, Math.floor(samples * minNonBlackRatio));
  return samples > 0 && nonBlack < needed;
}
