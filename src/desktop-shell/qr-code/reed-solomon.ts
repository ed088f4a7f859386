/** The `count` error correction codewords of a block, over GF(256) with the polynomial 0x11D. */
export function reedSolomon(block: number[], count: number): number[] {
  const divisor = generator(count).slice(1);
  let remainder = divisor.map(() => 0);
  for (const codeword of block) {
    const [first, ...rest] = remainder;
    remainder = divisor.map((term, at) => (rest[at] ?? 0) ^ multiply(term, codeword ^ first));
  }
  return remainder;
}

/** The product of (x − 2ⁱ) for each i below `degree`, highest power first. */
function generator(degree: number): number[] {
  let terms = [1];
  for (let root = 1; terms.length <= degree; root = multiply(root, 2)) {
    terms = [...terms, 0].map((term, at) => term ^ multiply(terms[at - 1] ?? 0, root));
  }
  return terms;
}

function multiply(a: number, b: number): number {
  let product = 0;
  for (let bit = 7; bit >= 0; bit--) {
    product = (product << 1) ^ ((product >> 7) * 0x11d) ^ (((b >> bit) & 1) * a);
  }
  return product;
}
