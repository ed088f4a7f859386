// Reads the workspace's guides by the names that the prompts use.
import { readdir, readFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { z } from 'zod';
import { defineTool, failed } from './tool.ts';

const bundle = join('bundles', 'stable');
const guidesDir = join(bundle, 'devedide-guides');
const designGuide = 'DESIGN_GUIDE';

export const docsTool = defineTool({
  name: 'read_docs',
  description: `Reads one of the guides for making apps. \`${designGuide}\` says how they should look and feel.`,
  phase: 'reading',
  input: z.object({ name: z.string().min(1) }),
  async run({ name }, { request }) {
    const dir = join(request.workspaceDir, guidesDir);
    const files = await readdir(dir).catch(() => []);
    const guides = new Map(files.map((file) => [parse(file).name, join(dir, file)]));
    guides.set(designGuide, join(request.workspaceDir, bundle, 'prompts', 'DESIGN.md'));
    const path = guides.get(name);
    if (path) return readFile(path, 'utf8');
    return failed(`There is no guide ${name}. There are: ${[...guides.keys()].join(', ')}.`);
  },
});
