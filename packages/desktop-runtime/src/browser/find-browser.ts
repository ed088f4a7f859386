import { accessSync, constants, existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { StartFailure } from '../failure.ts';

const names = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge',
];

const usualPlaces: Partial<Record<NodeJS.Platform, string[]>> = {
  // The binary starts faster than the wrapper script on the PATH.
  linux: [
    '/usr/lib/chromium/chromium',
    '/opt/google/chrome/chrome',
    '/opt/microsoft/msedge/msedge',
  ],
  // Without an administrator's password, programs go to the folder in the user's home.
  darwin: ['Chromium', 'Google Chrome', 'Microsoft Edge'].flatMap((name) =>
    ['/', homedir()].map((root) =>
      join(root, 'Applications', `${name}.app`, 'Contents', 'MacOS', name),
    ),
  ),
  win32: ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'].flatMap((folder) => {
    const root = process.env[folder];
    if (!root) return [];
    return [
      join(root, 'Chromium', 'Application', 'chrome.exe'),
      join(root, 'Google', 'Chrome', 'Application', 'chrome.exe'),
      join(root, 'Microsoft', 'Edge', 'Application', 'msedge.exe'),
    ];
  }),
};

export function findBrowser(chosenPath?: string): string {
  if (chosenPath) {
    if (isProgram(chosenPath)) return chosenPath;
    throw new StartFailure('BROWSER_NOT_FOUND', `There is no browser at ${chosenPath}.`);
  }
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .flatMap((folder) => names.map((name) => join(folder, name)));
  const found = [...(usualPlaces[process.platform] ?? []), ...onPath].find(isProgram);
  if (found) return found;
  throw new StartFailure(
    'BROWSER_NOT_FOUND',
    process.platform === 'linux'
      ? 'No browser to draw the windows with. Install Chromium: on Debian, "apt-get install chromium".'
      : 'No browser to draw the windows with. Install Chromium, Chrome or Edge.',
  );
}

function isProgram(path: string): boolean {
  if (!existsSync(path)) return false;
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
