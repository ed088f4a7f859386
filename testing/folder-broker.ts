// A file broker over one plain folder, for engines that run without the desktop.
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { FileBroker } from '@kivostrell/kivoagent';

export function folderBroker(dir: string): FileBroker {
  let revision = 0;
  const expect = (expected: number) => {
    if (expected === revision) return;
    const details = { code: 'rev_mismatch', currentAppRev: revision };
    throw Object.assign(new Error(`Expected rev ${expected}, current is ${revision}`), details);
  };
  return {
    getAppRev: async () => revision,
    async writeAppFile({ relativePath, content, expectedAppRev }) {
      expect(expectedAppRev);
      const path = join(dir, relativePath);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(`${path}.part`, content);
      renameSync(`${path}.part`, path);
      revision += 1;
      return { newAppRev: revision, bytesWritten: Buffer.byteLength(content) };
    },
    async deleteAppFile({ relativePath, expectedAppRev }) {
      expect(expectedAppRev);
      rmSync(join(dir, relativePath));
      revision += 1;
      return { newAppRev: revision };
    },
  };
}
