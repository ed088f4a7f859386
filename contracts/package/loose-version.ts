/**
 * Whether the first version is newer. A leading "v" and any suffix are ignored, and a missing
 * component counts as 0, so any two texts can be compared.
 */
export function looseVersionGt(a: string, b: string): boolean {
  const [left, right] = [numbersOf(a), numbersOf(b)];
  const length = Math.max(left.length, right.length);
  const differences = Array.from(
    { length },
    (_, index) => (left[index] || 0) - (right[index] || 0),
  );
  return (differences.find((difference) => difference !== 0) ?? 0) > 0;
}

function numbersOf(version: string): number[] {
  const parts = version.replace(/^v|[-+].*/g, '').split('.');
  return parts.map((part) => Number.parseInt(part, 10));
}
