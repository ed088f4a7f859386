/**
 * Whether the first version is newer. A leading "v" and a build suffix are ignored, and a missing
 * component counts as 0, so any two texts can be compared.
 */
export function looseVersionGt(a: string, b: string): boolean {
  const [left, right] = [parse(a), parse(b)];
  const length = Math.max(left.numbers.length, right.numbers.length);
  for (let index = 0; index < length; index++) {
    const difference = (left.numbers[index] || 0) - (right.numbers[index] || 0);
    if (difference !== 0) return difference > 0;
  }
  // 1.2.0 is newer than 1.2.0-beta.1, or users of a pre-release would never get the release.
  if (!left.preRelease || !right.preRelease) return !left.preRelease && right.preRelease !== '';
  return left.preRelease.localeCompare(right.preRelease, 'en', { numeric: true }) > 0;
}

function parse(version: string) {
  const [, core = '', preRelease = ''] = /^v?([^-+]*)(?:-([^+]*))?/.exec(version) ?? [];
  return { numbers: core.split('.').map((part) => Number.parseInt(part, 10)), preRelease };
}
