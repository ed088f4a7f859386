import { existsSync } from 'node:fs';
import { installPackages } from './browser.ts';

/** By Debian package: a virtual screen, a window manager, and a mouse and keyboard for scripts. */
const programs = { xvfb: 'Xvfb', openbox: 'openbox', xdotool: 'xdotool' };

export const listMissing = (): string[] =>
  Object.entries(programs).flatMap(([name, program]) =>
    existsSync(`/usr/bin/${program}`) ? [] : [name],
  );

/** Tests that use a real window are skipped without these programs. */
export function ensureScreen(): void {
  const missing = listMissing();
  if (missing.length === 0 || installPackages(missing)) return;
  console.warn(`Nothing is tested in a real window. That needs Linux with ${missing.join(', ')}.`);
}
