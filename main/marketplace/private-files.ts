// Keeps secret keys out of published packages.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { shippedProviders } from '@kivostrell/model-catalog/shipped';
import { listPackagedFiles } from '../../contracts/package/attachments.ts';
import { isPrivateFile } from '../../contracts/package/paths.ts';

/** Many providers use "sk-". */
const keyPrefixes = [
  'sk-',
  ...shippedProviders.flatMap(({ matchers }) => matchers.keyPrefixes ?? []),
];
const secretPatterns = [
  /-----BEGIN [A-Z ]*PRIVATE KEY-----(\s|\\n)+[\w+/]{40}/,
  // The look-ahead lets placeholders such as "sk-xxxx…" through.
  new RegExp(`\\b(?:${keyPrefixes.join('|')})(?=[\\w-]{0,200}\\d)[\\w-]{32,}`),
  /\bgh[pousr]_[A-Za-z0-9]{36}\b/,
];

/** A key in the app's code cannot be left out without breaking the app, so its author must act. */
export async function assertNoSecrets(folder: string): Promise<void> {
  for (const path of listPackagedFiles(folder).filter((one) => !isPrivateFile(one))) {
    const text = await readFile(join(folder, path), 'latin1');
    if (secretPatterns.some((pattern) => pattern.test(text))) {
      throw new Error(`${path} seems to contain a secret key. Remove it before you publish.`);
    }
  }
}
