import { expect, test } from 'vitest';
import type { ShellTheme, ThemeMode } from './index.ts';
import {
  accentRgb,
  accentRgbVar,
  DARK,
  generateShellThemeVars,
  LIGHT,
  MIDNIGHT,
  resolveTheme,
  SHADCN_DARK,
} from './index.ts';

test('shell theme and mode choose one of the four shared records', () => {
  const cases: [ShellTheme, ThemeMode, object][] = [
    ['midnight', 'light', MIDNIGHT],
    ['midnight', 'dark', MIDNIGHT],
    ['shadcn', 'dark', SHADCN_DARK],
    ['shadcn', 'light', LIGHT],
    ['planc', 'dark', DARK],
    ['default', 'light', LIGHT],
  ];
  for (const [shell, mode, theme] of cases) {
    expect(resolveTheme(shell, mode), `${shell} ${mode}`).toBe(theme);
  }
});

test('the style sheet carries the accent of its mode and every token', () => {
  const light = generateShellThemeVars(LIGHT);
  expect(light).toContain('--kivo-accent: #008932;');
  expect(light).toContain('--kivo-accent-rgb: 0,137,50;');
  expect(light).toContain('--kivo-sidebar-txt-muted: #636366;');
  expect(light).toContain('--kivo-tint-error-bdr: rgba(255,59,48,0.35);');
  expect(generateShellThemeVars(MIDNIGHT)).toContain('--kivo-accent: #30D158;');
  expect(light).not.toMatch(/undefined|\[object/);
  expect([accentRgb(0), accentRgbVar(0.15)]).toEqual([
    'rgba(48,209,88,0)',
    'rgba(var(--kivo-accent-rgb, 48,209,88),0.15)',
  ]);
});
