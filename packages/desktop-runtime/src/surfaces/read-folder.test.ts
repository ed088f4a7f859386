import { expect, test } from 'vitest';
import { fakeProcess, fakeTools } from '../../../../testing/fake-tools.ts';
import { readFolder } from './read-folder.ts';

test('on Windows, the file dialog offers every drive', async () => {
  fakeProcess({ platform: 'win32' });
  fakeTools({ powershell: () => 'C:\\\r\nD:\\\r\n' });
  const { places } = await readFolder('~', '/');
  expect(places.slice(-2)).toEqual([
    { name: 'computer', label: 'C:', path: 'C:\\' },
    { name: 'computer', label: 'D:', path: 'D:\\' },
  ]);
});
