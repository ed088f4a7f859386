// QR Code model 2 (ISO/IEC 18004), limited to byte mode, level L, mask 000 and versions 1 to 20.
import { reedSolomon } from './reed-solomon.ts';

/** Rows from top to bottom; true is dark. */
export type ModuleMatrix = boolean[][];

/** By version: data codewords, blocks, and error correction codewords per block. */
// biome-ignore format: a table
const LEVEL_L: readonly (readonly [number, number, number])[] = [
  [19, 1, 7], [34, 1, 10], [55, 1, 15], [80, 1, 20], [108, 1, 26],
  [136, 2, 18], [156, 2, 20], [194, 2, 24], [232, 2, 30], [274, 4, 18],
  [324, 4, 20], [370, 4, 24], [428, 4, 26], [461, 4, 30], [523, 6, 22],
  [589, 6, 24], [647, 6, 28], [721, 6, 30], [795, 7, 28], [861, 8, 28],
];
const FORMAT_BITS = 0b111011111000100;

/** Throws when the text has more than 858 bytes. */
export function encodeQR(text: string): ModuleMatrix {
  const bytes = [...new TextEncoder().encode(text)];
  const headerBytes = (version: number) => 1 + countBits(version) / 8;
  const index = LEVEL_L.findIndex(([size], at) => bytes.length + headerBytes(at + 1) <= size);
  if (index < 0) throw new RangeError(`${bytes.length} bytes do not fit in a QR code`);
  const version = index + 1;
  const [dataSize, blockCount, checkSize] = LEVEL_L[index];
  const blocks = splitIntoBlocks(toCodewords(bytes, version, dataSize), blockCount);
  const checks = blocks.map((block) => reedSolomon(block, checkSize));
  return placeData(drawFunctionPatterns(version), [...interleave(blocks), ...interleave(checks)]);
}

/** Empty when the text does not fit. */
export function generateQRModules(text: string): ModuleMatrix {
  try {
    return encodeQR(text);
  } catch {
    return [];
  }
}

const countBits = (version: number) => (version < 10 ? 8 : 16);
const toBits = (value: number, width = 8) => value.toString(2).padStart(width, '0');

function toCodewords(bytes: number[], version: number, size: number): number[] {
  const data = bytes.map((byte) => toBits(byte)).join('');
  const bits = `0100${toBits(bytes.length, countBits(version))}${data}0000`;
  const used = bits.length / 8;
  return Array.from({ length: size }, (_, at) =>
    at < used ? Number.parseInt(bits.slice(at * 8, at * 8 + 8), 2) : [0xec, 0x11][(at - used) % 2],
  );
}

/** The last blocks are one codeword longer when the data does not divide evenly. */
function splitIntoBlocks(codewords: number[], count: number): number[][] {
  const rest = [...codewords];
  return Array.from({ length: count }, (_, at) =>
    rest.splice(0, Math.floor(rest.length / (count - at))),
  );
}

function interleave(blocks: number[][]): number[] {
  const longest = blocks[blocks.length - 1];
  return longest.flatMap((_, at) => blocks.flatMap((block) => block.slice(at, at + 1)));
}

/** Modules that are free for data stay undefined. */
function drawFunctionPatterns(version: number): (boolean | undefined)[][] {
  const size = 4 * version + 17;
  const grid = Array.from({ length: size }, () => Array<boolean | undefined>(size).fill(undefined));
  const drawRings = (row: number, column: number, rings: number[]) => {
    for (let y = 1 - rings.length; y < rings.length; y++) {
      for (let x = 1 - rings.length; x < rings.length; x++) {
        const isInside = Math.min(row + y, column + x) >= 0 && Math.max(row + y, column + x) < size;
        if (isInside) grid[row + y][column + x] = rings[Math.max(Math.abs(x), Math.abs(y))] === 1;
      }
    }
  };
  const finder = [1, 1, 0, 1, 0];
  drawRings(3, 3, finder);
  drawRings(3, size - 4, finder);
  drawRings(size - 4, 3, finder);
  // Before the timing patterns, so that only the centers on a finder are taken.
  const centers = alignmentCenters(version, size);
  for (const row of centers) {
    for (const column of centers) {
      if (grid[row][column] === undefined) drawRings(row, column, [1, 0, 1]);
    }
  }
  for (let at = 8; at < size - 8; at++) grid[6][at] = grid[at][6] = at % 2 === 0;

  for (let bit = 0; bit < 15; bit++) {
    const isDark = ((FORMAT_BITS >> bit) & 1) === 1;
    grid[bit < 6 ? bit : bit < 8 ? bit + 1 : size - 15 + bit][8] = isDark;
    grid[8][bit < 8 ? size - 1 - bit : bit === 8 ? 7 : 14 - bit] = isDark;
  }
  grid[size - 8][8] = true;
  for (let bit = 0; version >= 7 && bit < 18; bit++) {
    const [near, far] = [Math.floor(bit / 3), size - 11 + (bit % 3)];
    grid[near][far] = grid[far][near] = ((versionBits(version) >> bit) & 1) === 1;
  }
  return grid;
}

function alignmentCenters(version: number, size: number): number[] {
  if (version === 1) return [];
  const gaps = Math.floor(version / 7) + 1;
  const step = Math.ceil((size - 13) / gaps / 2) * 2;
  return [6, ...Array.from({ length: gaps }, (_, at) => size - 7 - at * step)];
}

/** The version, followed by its BCH(18, 6) check bits. */
function versionBits(version: number): number {
  let remainder = version;
  for (let bit = 0; bit < 12; bit++) remainder = (remainder << 1) ^ ((remainder >> 11) * 0x1f25);
  return (version << 12) | remainder;
}

function placeData(grid: (boolean | undefined)[][], codewords: number[]): ModuleMatrix {
  const bits = codewords.map((codeword) => toBits(codeword)).join('');
  const rows = [...grid.keys()];
  let next = 0;
  for (let right = grid.length - 1; right > 0; right -= 2) {
    // The vertical timing pattern takes a column of its own.
    if (right === 6) right--;
    for (const row of rows.reverse()) {
      for (const column of [right, right - 1]) {
        grid[row][column] ??= (bits[next++] === '1') !== ((row + column) % 2 === 0);
      }
    }
  }
  return grid as ModuleMatrix;
}
