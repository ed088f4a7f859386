import { expect, onTestFinished, test, vi } from 'vitest';
import {
  approveDownload,
  requestCustomLibDownload,
  skipDownload,
  useCustomLibDownloads,
} from './library-download.ts';

test('a failed download keeps the request open, and a second request waits for its turn', async () => {
  const tried: string[] = [];
  let brokenFile = 'a-1.0.0.js';
  vi.stubGlobal('desktopAPI', {
    async customLibDownload(_url: string, file: string, _fallback: string, integrity: string) {
      tried.push(`${file} ${integrity}`);
      skipDownload(); // Has no effect during a download.
      return { ok: file !== brokenFile };
    },
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const libs = ['a', 'b'].map((id) => ({
    id,
    version: '1.0.0',
    global: id,
    cdn: '',
    integrity: `sha-${id}`,
  }));
  const answers = ['one', 'two'].map((appId) =>
    requestCustomLibDownload({ appId, appName: appId, libs }),
  );

  await approveDownload();
  expect(tried).toEqual(['a-1.0.0.js sha-a', 'b-1.0.0.js sha-b']);
  expect(useCustomLibDownloads.getState().queue[0]).toMatchObject({ appId: 'one', failedCount: 1 });
  brokenFile = '';
  await approveDownload();
  skipDownload();
  expect(await Promise.all(answers)).toEqual([true, false]);
});
