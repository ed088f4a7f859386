// node scripts/check-package.ts FOLDER: prints, field by field, what is wrong with an app's folder.
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { findPackageProblems } from '../contracts/package/find-problems.ts';
import { readAppFolder } from '../contracts/package/read-app-folder.ts';

const folder = process.argv[2];
if (!folder || !existsSync(folder)) {
  console.error(
    `${folder ? `There is no ${folder}.` : 'Which folder?'} node scripts/check-package.ts FOLDER`,
  );
  process.exit(2);
}
const problems = findPackageProblems(readAppFolder(folder), (content) =>
  createHash('sha256').update(content).digest('hex'),
);
for (const { path, field, message } of problems) {
  console.log(`${path}: ${field ? `${field}: ` : ''}${message}`);
}
console.log(problems.length === 0 ? 'Nothing is wrong.' : `${problems.length} to mend.`);
process.exitCode = problems.length === 0 ? 0 : 1;
