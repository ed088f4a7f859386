// Reads the program's guides by the names that the prompts use.
import { readdir, readFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { z } from 'zod';
import { defineTool, failed } from './tool.ts';

const defaultBundle = 'stable';
const designGuide = 'DESIGN_GUIDE';

export const docsTool = defineTool({
  name: 'read_docs',
  description: `Reads one of the guides for making apps. \`${designGuide}\` says how they should look and feel.`,
  phase: 'reading',
  wording: { isPublic: true },
  input: z.object({ name: z.string().min(1) }),
  async run({ name }, { host: { guidesDir }, request: { guideBundle = defaultBundle } }) {
    const guides = new Map<string, string>();
    // A bundle need not hold every guide.
    for (const bundle of new Set([defaultBundle, guideBundle])) {
      for (const [guide, path] of await listGuides(join(guidesDir, bundle))) {
        guides.set(guide, path);
      }
    }
    // A guide refers to `CALLS_GROUP` and lists its groups in small letters.
    const isNamed = (guide: string) => guide.toLowerCase() === name.toLowerCase();
    const path = guides.get([...guides.keys()].find(isNamed) ?? name);
    if (path) return readFile(path, 'utf8');
    return failed(`There is no guide ${name}. There are: ${[...guides.keys()].join(', ')}.`);
  },
});

async function listGuides(bundleDir: string): Promise<[string, string][]> {
  const list = async (folder: string) =>
    (await readdir(folder).catch(() => [])).map((file) => join(folder, file));
  const guides = await list(join(bundleDir, 'devedide-guides'));
  const design = (await list(join(bundleDir, 'prompts'))).filter(
    (path) => parse(path).base === 'DESIGN.md',
  );
  return [
    ...guides.map((path): [string, string] => [parse(path).name, path]),
    ...design.map((path): [string, string] => [designGuide, path]),
  ];
}
