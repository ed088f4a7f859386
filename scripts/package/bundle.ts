// Bundles every Node program of the project into `lib/`. The package keeps the checkout's paths,
// and each module keeps its own `import.meta.url`, so code finds its files the same way in both.
import { globSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join, posix, relative, sep } from 'node:path';
import { type BuildOptions, build, type Plugin } from 'esbuild';

export const root = join(import.meta.dirname, '..', '..');

/** Other programs are found through `new URL('./worker.ts', import.meta.url)`. */
const firstEntries = [
  'main/launch.mjs',
  'sdk-iframe/server.mjs',
  'packages/desktop-runtime/src/updates/swap-bundle.ts',
];
const fileReference = /new URL\(\s*(['"`])(\.[^'"`]*)\1,\s*import\.meta\.url,?\s*\)/g;
/** A library that looks for files beside its own code cannot be bundled. */
const findsOwnFiles = /\b__dirname\b|\b__filename\b|import\.meta\.(url|dirname)/;

interface Bundle {
  /** Files and folders that the code refers to, relative to the checkout. */
  assets: string[];
  /** Libraries that the code still imports by name. */
  libraries: string[];
}

export async function bundlePrograms(outDir: string): Promise<Bundle> {
  const entries = new Set(firstEntries);
  const assets = new Set<string>();
  const external = new Set(listOptionalDependencies());
  const options = (): BuildOptions => ({
    absWorkingDir: root,
    entryPoints: [...entries].map((entry) => ({ in: entry, out: chunkName(entry) })),
    outdir: join(outDir, 'lib'),
    external: [...external],
    bundle: true,
    splitting: true,
    format: 'esm',
    platform: 'node',
    target: 'esnext',
    logLevel: 'error',
    // For CommonJS libraries. Never set `keepNames`: it breaks functions that are sent to pages.
    banner: {
      js: "const require = process.getBuiltinModule('module').createRequire(import.meta.url);",
    },
    plugins: [keepLocations(entries, assets)],
  });
  // A pass can turn up further programs, and libraries that have to stay outside.
  for (;;) {
    const known = entries.size + external.size;
    const { metafile, outputFiles } = await build({ ...options(), metafile: true, write: false });
    for (const input of Object.keys(metafile.inputs)) {
      const name = /^node_modules\/((?:@[^/]+\/)?[^/]+)\//.exec(input)?.[1];
      if (name && findsOwnFiles.test(readFileSync(join(root, input), 'utf8'))) external.add(name);
    }
    if (entries.size + external.size > known) continue;

    for (const { path, contents } of outputFiles) write(path, contents);
    for (const entry of entries) {
      const chunk = posix.relative(posix.dirname(entry), `lib/${chunkName(entry)}.js`);
      write(join(outDir, entry.replace(/\.ts$/, '.mjs')), `import '${chunk}';\n`);
    }
    const imported = Object.values(metafile.outputs).flatMap(({ imports }) => imports);
    const isImported = (name: string) =>
      imported.some(({ path }) => `${path}/`.startsWith(`${name}/`));
    return { assets: [...assets], libraries: [...external].filter(isImported) };
  }
}

const chunkName = (entry: string) => entry.replace(/\.\w+$/, '').replaceAll('/', '-');

function write(file: string, content: string | Uint8Array): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}

/** Native libraries are all optional dependencies. */
function listOptionalDependencies(): string[] {
  return globSync(['package.json', 'packages/*/package.json'], { cwd: root }).flatMap((file) =>
    Object.keys(JSON.parse(readFileSync(join(root, file), 'utf8')).optionalDependencies ?? {}),
  );
}

/** Points `import.meta` at each source's place in the package, and records what it refers to. */
function keepLocations(entries: Set<string>, assets: Set<string>): Plugin {
  function record(file: string, reference: string, address: string): string {
    const pattern = posix.join(posix.dirname(file), address.replace(/\$\{.*?\}/g, '*'));
    const target = pattern.replace(/\/$/, '');
    const isOwnFolder = target === '.' || file.startsWith(`${target}/`);
    // `build` and `resources` ship anyway, and hold no code of ours.
    if (isOwnFolder || /^(build|resources)(\/|$)/.test(target)) return reference;
    const isFile = statSync(join(root, target), { throwIfNoEntry: false })?.isFile();
    if (isFile && /\.(ts|mjs)$/.test(target)) {
      entries.add(target);
      return reference.replace(/\.ts(?=['"`])/, '.mjs');
    }
    for (const match of globSync(target, { cwd: root })) assets.add(match);
    return reference;
  }

  return {
    name: 'keep-locations',
    setup: (bundler) =>
      bundler.onLoad({ filter: /\.(ts|mjs)$/ }, async ({ path }) => {
        const file = relative(root, path).replaceAll(sep, '/');
        if (file.includes('node_modules/')) return undefined;
        const url = `new globalThis.URL('../${file.replace(/\.ts$/, '.js')}', import.meta.url)`;
        const toPath = "process.getBuiltinModule('url').fileURLToPath";
        const members: Record<string, string> = {
          url: `${url}.href`,
          filename: `${toPath}(${url})`,
          dirname: `process.getBuiltinModule('path').dirname(${toPath}(${url}))`,
        };
        const contents = (await readFile(path, 'utf8'))
          .replace(fileReference, (reference, _quote, address) => record(file, reference, address))
          .replace(/import\.meta\.(\w+)/g, (text, member) => {
            if (members[member]) return members[member];
            throw new Error(`${text} cannot be packaged`);
          });
        return { contents, loader: 'ts' };
      }),
  };
}
