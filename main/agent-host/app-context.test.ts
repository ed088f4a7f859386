import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { MAX_APP_CONTEXT_CHARS, resolveInstalledAppAgentContext } from './app-context.ts';

function contextOf(name: string, skill: string | undefined): Promise<string> {
  const id = `app.local.${name}`;
  const folder = resolveAppDir(id);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'GUIDE.md'), 'Brew first');
  writeFileSync(join(folder, '..', 'outside.md'), 'Not for the model');
  const manifest = { schema_version: 2, id, name, entry: 'index.html', agent: { skill } };
  if (skill) writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  return resolveInstalledAppAgentContext(id, folder);
}

test("the context holds the app's own skill only, within its limit", async () => {
  await useTemporaryUserData();
  expect(await contextOf('file', 'GUIDE.md')).toContain('## App Skill / Docs\nBrew first');
  expect(await contextOf('escape', '../outside.md')).not.toContain('Not for the model');
  expect(await contextOf('bare', undefined)).toMatch(/## App Docs Status\n.*required\.$/);
  const long = await contextOf('long', 'x'.repeat(MAX_APP_CONTEXT_CHARS));
  expect(long.slice(MAX_APP_CONTEXT_CHARS)).toBe('\n\n[app context truncated]');
});
