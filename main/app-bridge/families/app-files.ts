import { mkdirSync } from 'node:fs';
import { appFileActions } from '../../../contracts/app-bridge/actions/files.ts';
import { appFilesDir } from '../../app-home/app-files-dir.ts';
import { readContent, resolveContained, writeContent } from '../contained-files.ts';
import { defineFamily } from '../family.ts';

export const appFileFamily = defineFamily(
  appFileActions,
  {
    'fs.appRead': ({ path, encoding }, { appId }) =>
      readContent(resolveContained(appFilesDir(appId), path), encoding),
    'fs.appWrite': (file, { appId }) => {
      const folder = appFilesDir(appId);
      const path = resolveContained(folder, file.path);
      // Otherwise a write to "." would put a file in the folder's place.
      mkdirSync(folder, { recursive: true });
      return writeContent(path, file);
    },
  },
  'app_fs',
);
