// The Node project's distribution site, or a mirror of it.

/** `version` begins with "v". */
export const nodeReleaseUrl = (version: string, fileName: string) =>
  `${process.env.KIVOSTRELL_NODE_DIST_URL || 'https://nodejs.org/dist'}/${version}/${fileName}`;

/** The digest of a file in a release's `SHASUMS256.txt`. */
export function parseShasumsLine(list: string, fileName: string): string | undefined {
  const lines = list.split('\n').map((line) => /^([0-9a-f]{64})\s+(.+)$/i.exec(line.trim()));
  return lines.findLast((line) => line?.[2] === fileName)?.[1]?.toLowerCase();
}
