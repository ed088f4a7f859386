import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { docsTool } from './docs.ts';
import type { ToolCall } from './tool.ts';

test("the guides of the app's bundle replace the default ones", async () => {
  const guidesDir = await mkdtemp(join(tmpdir(), 'guides-'));
  onTestFinished(() => rm(guidesDir, { recursive: true }));
  for (const path of [
    'stable/devedide-guides/RULES.md',
    'stable/devedide-guides/APIS.md',
    'stable/prompts/DESIGN.md',
    'own/devedide-guides/RULES.md',
  ]) {
    const file = join(guidesDir, path);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, path);
  }
  const read = (name: string, guideBundle?: string) =>
    docsTool.run({ name }, { host: { guidesDir }, request: { guideBundle } } as ToolCall);
  expect(await read('RULES')).toBe('stable/devedide-guides/RULES.md');
  expect(await read('RULES', 'own')).toBe('own/devedide-guides/RULES.md');
  expect(await read('APIS', 'own')).toBe('stable/devedide-guides/APIS.md');
  expect(await read('DESIGN_GUIDE', 'gone')).toBe('stable/prompts/DESIGN.md');
});
