import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import { completeSearchPath } from './search-path.ts';

test.skipIf(process.platform === 'win32')(
  "a Mac's short search path gets the folders of the user's tools, after those that it has",
  () => {
    const env = { PATH: '/usr/local/bin:/usr/bin:/bin' };
    completeSearchPath(env, 'linux');
    expect(env.PATH).toBe('/usr/local/bin:/usr/bin:/bin');
    completeSearchPath(env, 'darwin');
    expect(env.PATH).toBe(`/usr/local/bin:/usr/bin:/bin:${homedir()}/.local/bin:/opt/homebrew/bin`);
  },
);
