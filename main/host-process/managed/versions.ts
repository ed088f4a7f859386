import semver from 'semver';

/** The entry with the highest version in the range. Prereleases only match if the range names one. */
export function pickRuntime<T extends { version: string }>(entries: T[], range: string) {
  return entries.filter(({ version }) => semver.satisfies(version, range)).sort(highestFirst)[0];
}

/** Tools may have other kinds of versions, such as dates; those match only themselves and "*". */
export function pickTool<T extends { version: string }>(entries: T[], range = '*') {
  const matches = ({ version }: T) =>
    range === '*' || (semver.valid(version) ? semver.satisfies(version, range) : version === range);
  return entries.filter(matches).sort(highestFirst)[0];
}

function highestFirst({ version: one }: { version: string }, other: { version: string }): number {
  const areSemantic = semver.valid(one) && semver.valid(other.version);
  return areSemantic ? semver.rcompare(one, other.version) : other.version.localeCompare(one);
}
