import { expect, test } from 'vitest';
import { appFilesPath, toFolderSafeAppId } from './app-id.ts';

test('single-file packages with different ids never share a folder', () => {
  expect(['APP-Z780', 'app.local.notes'].map(toFolderSafeAppId)).toEqual([
    'APP-Z780',
    'app.local.notes',
  ]);
  const ids = ['日记', '笔记', 'my notes', 'my_notes'].map(toFolderSafeAppId);
  expect(new Set(ids.map((id) => id.replace(/[^A-Za-z0-9._-]/g, '_'))).size).toBe(4);
  const posing = ['app.local.notes', 'app_local_notes', 'App.Local.Notes'].map(toFolderSafeAppId);
  expect(new Set(posing.map((id) => appFilesPath(id).toLowerCase())).size).toBe(3);
});
