import type { KeyInput } from '@kivostrell/desktop-runtime/interface';
import { expect, test } from 'vitest';
import { isDevToolsToggleInput, shouldAutoOpenDevTools } from './dev-tools.ts';

test('developer tools open by themselves only for a developer who asked for it', () => {
  const devServerUrl = 'http://localhost:5173';
  const cases: [Parameters<typeof shouldAutoOpenDevTools>[0], boolean][] = [
    [{ devServerUrl, isPackaged: false, isOptedIn: true }, true],
    [{ devServerUrl, isPackaged: false }, false],
    [{ devServerUrl, isPackaged: true, isOptedIn: true }, false],
    [{ devServerUrl: undefined, isPackaged: false, isOptedIn: true }, false],
  ];
  for (const [facts, opens] of cases) expect(shouldAutoOpenDevTools(facts)).toBe(opens);
});

test('the keys for developer tools are those of the platform', () => {
  const up = { type: 'keyUp' } as const;
  const [macKeys, otherKeys] = [
    { meta: true, alt: true },
    { control: true, shift: true },
  ];
  const cases: [Partial<KeyInput>, NodeJS.Platform, boolean][] = [
    [{ key: 'F12' }, 'linux', true],
    [{ key: 'F12' }, 'darwin', true],
    [{ key: 'F12', ...up }, 'linux', false],
    [{ key: 'i', ...macKeys }, 'darwin', true],
    [{ key: 'i', ...macKeys }, 'linux', false],
    [{ key: 'I', ...otherKeys }, 'win32', true],
    [{ key: 'i', ...otherKeys }, 'darwin', false],
    [{ key: 'i' }, 'linux', false],
  ];
  const plain = {
    type: 'keyDown',
    code: '',
    meta: false,
    alt: false,
    control: false,
    shift: false,
  };
  for (const [input, platform, toggles] of cases) {
    const key = { ...plain, ...input } as KeyInput;
    expect(isDevToolsToggleInput(key, platform), `${JSON.stringify(input)} ${platform}`).toBe(
      toggles,
    );
  }
});
