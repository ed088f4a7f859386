import { randomInt } from 'node:crypto';

/** The strokes of each digit, through the corners and side centres of a 2 × 3 grid, row by row. */
const strokes = [
  '01540',
  '15',
  '013245',
  '0132354',
  '02315',
  '102354',
  '104532',
  '015',
  '0154023',
  '3201354',
];

/** A data URL. It stops only simple scripts; an exposed service needs a rate limit in front. */
export function renderCaptcha(digits: string): string {
  const paths = [...digits].map((digit, position) => {
    const points = [...(strokes[Number(digit)] ?? '')].map(Number).map((corner) => {
      const x = 12 + position * 27 + (corner % 2) * 14 + randomInt(-2, 3);
      const y = 8 + Math.floor(corner / 2) * 12 + randomInt(-2, 3);
      return `${x},${y}`;
    });
    return `M${points.join(' ')}`;
  });
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="120" height="40"><rect width="120" height="40" fill="#f2f2f2"/><path d="${paths.join('')}" fill="none" stroke="#333" stroke-width="2.5" stroke-linecap="round" stroke-linejoin="round"/></svg>`;
  return `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`;
}
