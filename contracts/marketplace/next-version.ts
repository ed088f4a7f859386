// Keeps a republished app from proposing a version that its variant already has. Unlike semver,
// these rules ignore whatever follows the three numbers.

type Version = [major: number, minor: number, patch: number];

/** The proposed version if it is above the previous one or either is unreadable, else the next patch. */
export function ensureVersionGreater(
  proposed: string,
  previous: string | null | undefined,
): string {
  const [ours, theirs] = [parseSemver(proposed), parseSemver(previous ?? '')];
  if (!ours || !theirs || compareSemver(ours, theirs) > 0) return proposed;
  return `${theirs[0]}.${theirs[1]}.${theirs[2] + 1}`;
}

function parseSemver(text: string): Version | undefined {
  const match = /^v?(\d+)\.(\d+)\.(\d+)/.exec(text.trim());
  return match ? [Number(match[1]), Number(match[2]), Number(match[3])] : undefined;
}

const compareSemver = (a: Version, b: Version) => a[0] - b[0] || a[1] - b[1] || a[2] - b[2];
