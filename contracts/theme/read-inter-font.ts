// Node only. The Inter typeface as WOFF2, for pages that fetch it.
export async function readInterFont(weight: number): Promise<Uint8Array<ArrayBuffer> | undefined> {
  // Loaded on demand: the module is large, and the desktop starts without it.
  const { interFonts } = await import('./inter-fonts.ts');
  const font = interFonts.find((one) => one.weight === weight);
  return font && Buffer.from(font.woff2, 'base64');
}
