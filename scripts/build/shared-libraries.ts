// Puts the browser libraries that app pages may use into `build/shared-libs/`, each under the file
// name of its registry entry. Libraries without a file of the needed form are minified or bundled.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { SHARED_LIBRARY_REGISTRY } from '../../contracts/shared-libs/registry.ts';
import type { BuildStep } from './builder.ts';

const workspace = join('packages', 'shared-libs');

/** Registry id → the file that is copied unchanged. */
const copied: Record<string, string> = {
  // Minified, though its name doesn't say so.
  'chart.js': 'chart.js/dist/chart.umd.js',
  d3: 'd3/dist/d3.min.js',
  marked: 'marked/marked.min.js',
  dayjs: 'dayjs/dayjs.min.js',
  sortablejs: 'sortablejs/Sortable.min.js',
  jspdf: 'jspdf/dist/jspdf.umd.min.js',
  sweetalert2: 'sweetalert2/dist/sweetalert2.all.min.js',
  xlsx: 'xlsx/dist/xlsx.full.min.js',
  echarts: 'echarts/dist/echarts.min.js',
  lodash: 'lodash/lodash.min.js',
  dompurify: 'dompurify/dist/purify.min.js',
  jszip: 'jszip/dist/jszip.min.js',
  papaparse: 'papaparse/papaparse.min.js',
  'highlight.js': '@highlightjs/cdn-assets/highlight.min.js',
  konva: 'konva/konva.min.js',
  axios: 'axios/dist/axios.min.js',
};

/** Registry id → how its file is made. */
const built: Record<string, () => Promise<string>> = {
  prism: async () => {
    const { transform } = await import('esbuild');
    return (await transform(readPackageText('prismjs/prism.js'), { minify: true })).code;
  },
  // An ES module, but pages load their libraries with plain script elements.
  'pdfjs-dist': () => bundle(startPdfReader),
  pyodide: async () => `${readPackageText('pyodide/pyodide.js')}\n${preparePython}`,
  katex: async () => {
    const style = JSON.stringify(katexStyle());
    return `${readPackageText('katex/dist/katex.min.js')}
;(()=>{const style=document.createElement("style");style.textContent=${style};document.head.append(style)})();
`;
  },
};

// Browsers import modules from http addresses only. These two libraries import a file of their own
// from `kivostrell://libs/`, which pages reach with requests and script elements.
const startPdfReader = `
  const pdfjsLib = require('pdfjs-dist/build/pdf.min.mjs');
  pdfjsLib.PDFWorker._createCDNWrapper = (address) => {
    const request = new XMLHttpRequest();
    request.open('GET', address, false);
    request.send();
    return URL.createObjectURL(new Blob([request.response], { type: 'text/javascript' }));
  };
  globalThis.pdfjsLib = pdfjsLib;
`;
const preparePython = `(() => {
  const { loadPyodide } = globalThis;
  const core = new URL('pyodide.asm.js', document.currentScript.src).href;
  let loading;
  globalThis.loadPyodide = async (options) => {
    loading ??= new Promise((resolve, reject) => {
      const script = Object.assign(document.createElement('script'), { src: core });
      script.onload = resolve;
      script.onerror = () => reject(new Error('Failed to load ' + core));
      document.head.append(script);
    });
    await loading;
    return loadPyodide(options);
  };
})();
`;

/** Files that a library loads by itself: output path → source. */
const companions: Record<string, string> = {
  'pdfjs-dist-4.9.124.worker.min.mjs': 'pdfjs-dist/build/pdf.worker.min.mjs',
  'pyodide/pyodide.asm.js': 'pyodide/pyodide.asm.js',
  'pyodide/pyodide.asm.wasm': 'pyodide/pyodide.asm.wasm',
  'pyodide/python_stdlib.zip': 'pyodide/python_stdlib.zip',
  'pyodide/pyodide-lock.json': 'pyodide/pyodide-lock.json',
};

export const sharedLibrariesStep: BuildStep = {
  name: 'shared-libs',
  sources: [
    'scripts/build/shared-libraries.ts',
    'contracts/shared-libs/registry.ts',
    'package-lock.json',
  ],
  build: buildLibraries,
};

async function buildLibraries(outDir: string): Promise<void> {
  for (const { id, localPath, integrity } of Object.values(SHARED_LIBRARY_REGISTRY)) {
    const content = await readLibrary(id);
    const digest = `sha384-${createHash('sha384').update(content).digest('base64')}`;
    if (integrity && integrity !== digest) {
      throw new Error(`The registry's digest of ${id} is ${integrity}, its file has ${digest}`);
    }
    write(join(outDir, localPath.replace('shared-libs/', '')), content);
  }
  for (const [name, source] of Object.entries(companions)) {
    write(join(outDir, name), readPackageFile(source));
  }
}

async function readLibrary(id: string): Promise<Buffer> {
  const source = copied[id];
  if (source) return readPackageFile(source);
  const make = built[id];
  if (!make) throw new Error(`There is no build rule for the library ${id}`);
  return Buffer.from(await make());
}

function write(file: string, content: Buffer | string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}

function readPackageFile(path: string): Buffer {
  // npm nests a library in the workspace only when the program uses another version of it.
  const nested = join(workspace, 'node_modules', path);
  return readFileSync(existsSync(nested) ? nested : join('node_modules', path));
}

function readPackageText(path: string): string {
  return readPackageFile(path).toString('utf8');
}

async function bundle(contents: string): Promise<string> {
  const { build } = await import('esbuild');
  const result = await build({
    stdin: { contents, resolveDir: workspace },
    bundle: true,
    minify: true,
    write: false,
    format: 'iife',
    logLevel: 'error',
  });
  return result.outputFiles[0]?.text ?? '';
}

/** KaTeX's styles with their fonts inside, so that a page needs no second request. */
function katexStyle(): string {
  return readPackageText('katex/dist/katex.min.css').replace(
    /src:url\((fonts\/[^)]+\.woff2)\)[^;}]*/g,
    (_, font: string) => {
      const data = readPackageFile(`katex/dist/${font}`).toString('base64');
      return `src:url(data:font/woff2;base64,${data}) format("woff2")`;
    },
  );
}
