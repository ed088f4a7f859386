// node scripts/check-package.ts FOLDER: prints, field by field, what is wrong with an app's folder.
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { parseManifest, withFileList } from '../contracts/package/file-list.ts';
import type { PackageBlob } from '../contracts/package/files.ts';
import { findPackageProblems } from '../contracts/package/find-problems.ts';
import { readAppFolder } from '../contracts/package/read-app-folder.ts';

const folder = process.argv[2];
if (!folder || !existsSync(folder)) {
  console.error(
    `${folder ? `There is no ${folder}.` : 'Which folder?'} node scripts/check-package.ts FOLDER`,
  );
  process.exit(2);
}
const sha256 = (content: PackageBlob['content']) =>
  createHash('sha256').update(content).digest('hex');
const app = readAppFolder(folder);
// An unpacked app has no file list yet, or an empty one: packing adds it.
const { entries = [] } = parseManifest(app.files.get('manifest.json')) ?? {};
const hasList = !Array.isArray(entries) || entries.length > 0;
const problems = findPackageProblems(hasList ? app : withFileList(app, sha256), sha256);
for (const { path, field, message } of problems) {
  console.log(`${path}: ${field ? `${field}: ` : ''}${message}`);
}
console.log(problems.length === 0 ? 'Nothing is wrong.' : `${problems.length} to fix.`);
process.exitCode = problems.length === 0 ? 0 : 1;
