// node scripts/check-package.ts FOLDER: prints what is wrong with an app's folder.
import { existsSync } from 'node:fs';
import { isBlocking, validateApp } from '../contracts/review/check-app.ts';

const folder = process.argv[2];
if (!folder || !existsSync(folder)) {
  console.error(
    `${folder ? `There is no ${folder}.` : 'Which folder?'} node scripts/check-package.ts FOLDER`,
  );
  process.exit(2);
}
const findings = validateApp(folder);
for (const { severity, message } of findings) console.log(`${severity}: ${message}`);
const count = findings.filter(isBlocking).length;
console.log(count === 0 ? 'It can be delivered.' : `${count} to fix.`);
process.exitCode = count === 0 ? 0 : 1;
