// Checks that the macOS entitlements allow security-scoped bookmarks.
//   node scripts/release/check-entitlements.ts [property list]
import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';

const requiredKeys = ['com.apple.security.files.user-selected.read-write'];

const file = resolve(process.argv[2] ?? 'scripts/package/entitlements.mac.plist');
const text = readFileSync(file, 'utf8');
const missing = requiredKeys.filter((key) => !text.includes(`<key>${key}</key>`));
if (missing.length > 0) {
  console.error(`[bookmark-entitlements] missing: ${missing.join(', ')}`);
  process.exit(1);
}
console.log(`[bookmark-entitlements] ok: ${file}`);
