export const CHANGELOG_FILE = 'changelog.md';

/** In characters. Every changelog is kept in the state file, which is always read in full. */
const CHANGELOG_MAX_BYTES = 8192;

export function capChangelog(text: string): string {
  return text.length > CHANGELOG_MAX_BYTES
    ? `${text.slice(0, CHANGELOG_MAX_BYTES)}\n…(truncated)`
    : text;
}
