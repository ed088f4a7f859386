// The browser libraries that ship with the desktop. An app names them in its manifest's
// `shared_libs`; the host loads them into the page before the app's own code.

export interface SharedLibraryEntry {
  id: string;
  version: string;
  /** Approximate; used for totals shown to users. */
  sizeKb: number;
  /** Every global name that the library defines in the page. */
  globals: readonly string[];
  /** The same library on a public package CDN. */
  cdnUrl: string;
  /** The shipped file, always below `shared-libs/`. */
  localPath: string;
  integrity?: string;
  /** `builtin` ships with the desktop; `curated` is listed but fetched on demand. */
  tier: 'builtin' | 'curated';
  /** Runs in the page right after the library has loaded. */
  postInject?: string;
  workerPath?: string;
  /** Name in the page's `runtime` → the field of this entry whose served address it receives. */
  runtimeBindings?: Readonly<Record<string, 'localPath' | 'workerPath'>>;
  /** For the authoring agent, as are the tags. */
  description?: string;
  tags?: readonly string[];
}

type Extras = Omit<
  SharedLibraryEntry,
  'id' | 'version' | 'sizeKb' | 'globals' | 'localPath' | 'cdnUrl' | 'tier'
>;

function builtin(
  id: string,
  version: string,
  sizeKb: number,
  globals: string[],
  file: string,
  cdnPath: string,
  extras: Extras = {},
): SharedLibraryEntry {
  return {
    id,
    version,
    sizeKb,
    globals,
    cdnUrl: `https://cdn.jsdelivr.net${cdnPath}`,
    localPath: `shared-libs/${file}`,
    tier: 'builtin',
    ...extras,
  };
}

// The digests are those of the files that `scripts/build/shared-libraries.ts` ships; it stops when one
// no longer fits.
const entries: SharedLibraryEntry[] = [
  builtin(
    'chart.js',
    '4.4.0',
    200,
    ['Chart'],
    'chart.js-4.4.0.min.js',
    '/npm/chart.js@4.4.0/dist/chart.umd.min.js',
    { integrity: 'sha384-FcQlsUOd0TJjROrBxhJdUhXTUgNJQxTMcxZe6nHbaEfFL1zjQ+bq/uRoBQxb0KMo' },
  ),
  builtin('d3', '7.9.0', 273, ['d3'], 'd3-7.9.0.min.js', '/npm/d3@7.9.0/dist/d3.min.js', {
    integrity: 'sha384-CjloA8y00+1SDAUkjs099PVfnY2KmDC2BZnws9kh8D/lX1s46w6EPhpXdqMfjK6i',
  }),
  builtin(
    'marked',
    '12.0.0',
    34,
    ['marked'],
    'marked-12.0.0.min.js',
    '/npm/marked@12.0.0/marked.min.js',
    { integrity: 'sha384-NNQgBjjuhtXzPmmy4gurS5X7P4uTt1DThyevz4Ua0IVK5+kazYQI1W27JHjbbxQz' },
  ),
  builtin(
    'prism',
    '1.29.0',
    58,
    ['Prism'],
    'prism-1.29.0.min.js',
    '/npm/prismjs@1.29.0/prism.min.js',
    { integrity: 'sha384-MnHvQYDtsbNlWt1vHpCYCGAHYSh8ve52+JS3cpZ49jQwizAp/OBpGJFInNssEuha' },
  ),
  builtin(
    'dayjs',
    '1.11.10',
    7,
    ['dayjs'],
    'dayjs-1.11.10.min.js',
    '/npm/dayjs@1.11.10/dayjs.min.js',
    { integrity: 'sha384-DpVxUeeBWjUvUV1czyIHJAjh+jYUZFu2lLakbdua5vbwOrBGi1UgaKCHjTC+x3Ky' },
  ),
  builtin(
    'sortablejs',
    '1.15.0',
    43,
    ['Sortable'],
    'sortablejs-1.15.0.min.js',
    '/npm/sortablejs@1.15.0/Sortable.min.js',
    { integrity: 'sha384-eeLEhtwdMwD3X9y+8P3Cn7Idl/M+w8H4uZqkgD/2eJVkWIN1yKzEj6XegJ9dL3q0' },
  ),
  builtin(
    'jspdf',
    '2.5.1',
    356,
    ['jspdf', 'jsPDF'],
    'jspdf-2.5.1.umd.min.js',
    '/npm/jspdf@2.5.1/dist/jspdf.umd.min.js',
    { postInject: 'window.jsPDF=window.jspdf?.jsPDF' },
  ),
  builtin(
    'sweetalert2',
    '11.14.5',
    48,
    ['Swal'],
    'sweetalert2-11.14.5.all.min.js',
    '/npm/sweetalert2@11.14.5/dist/sweetalert2.all.min.js',
    {
      description: 'Beautiful, responsive, customizable popup dialogs',
      tags: ['ui', 'dialog', 'popup', 'alert'],
    },
  ),
  builtin(
    'pdfjs-dist',
    '4.9.124',
    338,
    ['pdfjsLib'],
    'pdfjs-dist-4.9.124.min.js',
    '/npm/pdfjs-dist@4.9.124/build/pdf.min.mjs',
    {
      postInject: 'window.pdfjsLib=window.pdfjsLib||globalThis.pdfjsLib',
      workerPath: 'shared-libs/pdfjs-dist-4.9.124.worker.min.mjs',
      runtimeBindings: { pdfWorkerUrl: 'workerPath' },
      description:
        'PDF reading/rendering. Use window.runtime.pdfWorkerUrl as GlobalWorkerOptions.workerSrc — never hardcode the URL yourself.',
    },
  ),
  builtin(
    'xlsx',
    '0.18.5',
    861,
    ['XLSX'],
    'xlsx-0.18.5.full.min.js',
    '/npm/xlsx@0.18.5/dist/xlsx.full.min.js',
  ),
  builtin(
    'echarts',
    '5.5.1',
    1000,
    ['echarts'],
    'echarts-5.5.1.min.js',
    '/npm/echarts@5.5.1/dist/echarts.min.js',
    {
      description: 'Interactive charting and data visualization',
      tags: ['chart', 'visualization', 'interactive'],
    },
  ),
  builtin(
    'lodash',
    '4.17.21',
    72,
    ['_'],
    'lodash-4.17.21.min.js',
    '/npm/lodash@4.17.21/lodash.min.js',
    {
      description: 'Utility functions for arrays, objects, strings, and more',
      tags: ['utility', 'data', 'functional'],
    },
  ),
  builtin(
    'dompurify',
    '3.1.7',
    26,
    ['DOMPurify'],
    'dompurify-3.1.7.min.js',
    '/npm/dompurify@3.1.7/dist/purify.min.js',
    {
      description: 'XSS sanitizer for HTML, MathML, and SVG',
      tags: ['security', 'sanitizer', 'xss'],
    },
  ),
  builtin(
    'jszip',
    '3.10.1',
    95,
    ['JSZip'],
    'jszip-3.10.1.min.js',
    '/npm/jszip@3.10.1/dist/jszip.min.js',
  ),
  builtin(
    'papaparse',
    '5.4.1',
    19,
    ['Papa'],
    'papaparse-5.4.1.min.js',
    '/npm/papaparse@5.4.1/papaparse.min.js',
  ),
  builtin(
    'katex',
    '0.16.21',
    631,
    ['katex'],
    'katex-0.16.21.bundle.min.js',
    '/npm/katex@0.16.21/dist/katex.min.js',
  ),
  builtin(
    'highlight.js',
    '11.11.1',
    45,
    ['hljs'],
    'highlight.js-11.11.1.min.js',
    '/npm/@highlightjs/cdn-assets@11.11.1/highlight.min.js',
    {
      description: 'Syntax highlighting for 190+ languages',
      tags: ['code', 'syntax', 'highlight'],
    },
  ),
  builtin(
    'konva',
    '9.3.18',
    170,
    ['Konva'],
    'konva-9.3.18.min.js',
    '/npm/konva@9.3.18/konva.min.js',
  ),
  builtin(
    'pyodide',
    '0.27.5',
    6400,
    ['loadPyodide'],
    'pyodide/pyodide.js',
    '/pyodide/v0.27.5/full/pyodide.js',
    { postInject: "window._pyodideBaseUrl='kivostrell://libs/pyodide/';" },
  ),
  builtin(
    'axios',
    '1.7.9',
    44,
    ['axios'],
    'axios-1.7.9.min.js',
    '/npm/axios@1.7.9/dist/axios.min.js',
    {
      description: 'Promise-based HTTP client with interceptors and transforms',
      tags: ['network', 'http', 'request', 'api'],
    },
  ),
];

export const SHARED_LIBRARY_REGISTRY: Readonly<Record<string, SharedLibraryEntry>> =
  Object.fromEntries(entries.map((entry) => [entry.id, entry]));
