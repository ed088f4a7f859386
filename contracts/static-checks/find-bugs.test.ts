import { expect, test } from 'vitest';
import { cpuMsOf } from '../../testing/cpu-time.ts';
import { describeStaticBug, findStaticBugs } from './find-bugs.ts';

type Files = Record<string, string>;

function findBugs(files: Files, sharedLibs: string[] = []): string {
  const blobs = Object.entries(files).map(
    ([path, content]) => [path, { kind: 'text' as const, content }] as const,
  );
  const manifest = { entry: 'index.html', shared_libs: sharedLibs };
  return findStaticBugs({ files: new Map(blobs) }, manifest)
    .map(describeStaticBug)
    .join('\n');
}

/** A page with an inline script in its first line. */
const page = (code: string, markup = '', attributes = '') => ({
  'index.html': `${markup}<script${attributes}>${code}</script>`,
});
const moduleElement = '<script type="module" src="./code/app.js"></script>';

test.each<[name: string, files: Files, found: RegExp]>([
  [
    'a call of a missing function, also where its error is caught',
    page('\ntry { showList() } catch (error) { alert(error.message) }'),
    /^showList is not defined at index\.html:2/,
  ],
  [
    'an assignment without a declaration in a module',
    { 'index.html': moduleElement, 'code/app.js': 'total = 1;' },
    /^total is not defined at code\/app\.js:1/,
  ],
  ['a library that the manifest lacks', page('dayjs()'), /Add "dayjs" to shared_libs/],
  [
    'a script file that the page forgot',
    { ...page('format(1)'), 'code/format.js': 'function format() {}' },
    /code\/format\.js declares it, but the page doesn't load that file/,
  ],
  [
    'an import that its module does not export',
    {
      'index.html': moduleElement,
      'code/app.js': "import { draw, save } from './store.js'; draw(save);",
      'code/store.js': 'export const save = 1; function draw() {}',
    },
    /^code\/store\.js doesn't export draw.* at code\/app\.js:1$/,
  ],
  [
    "an attribute that calls a module's function",
    page(
      'function addTask() {}',
      '<p>\n<button onclick="addTask()">Add</button>',
      ' type="module"',
    ),
    /^addTask is called by onclick.* at index\.html:2/,
  ],
  [
    'the same in markup that a script inserts',
    page(
      `const drop = () => {};\nfor (const { id } of [])\n document.body.innerHTML += '<b onclick="drop(' + id + ')">x</b>';`,
      '',
      ' type="module"',
    ),
    /^drop is called by onclick.* at index\.html:3/,
  ],
  [
    'a call that the desktop does not offer',
    page('kivostrell.storage.get("a");\nkivostrell.storage.getItem("a")'),
    /^kivostrell\.storage\.getItem is not a function at index\.html:2\. There are storage\.get,/,
  ],
  [
    'a column that the table lacks, and a value that a statement lacks',
    page(
      `kivostrell.db.exec('CREATE TABLE IF NOT EXISTS teas (id INTEGER PRIMARY KEY, name TEXT)');
      const save = (run) => run('UPDATE teas SET title = ? WHERE id = ?', ['Oolong', 1]);
      save(kivostrell.db.exec); kivostrell.db.query('SELECT * FROM teas WHERE id = ?', []);`,
    ),
    /no such column: title at index\.html:2\n.*1 placeholders, but gets 0 values at index\.html:3/,
  ],
  [
    'an element that nothing creates',
    page(
      "const $ = (id) => document.getElementById(id);\n$('task-list').append('x');",
      '<ul id="tasks"></ul>',
    ),
    /^No element has the id "task-list".* at index\.html:2/,
  ],
  [
    'an element kept in a variable or an object',
    page(
      "const form = document.querySelector('#entry');\nconst all = { sum: document.getElementById('sum') };\nform.reset(); all.sum.textContent = 1;",
    ),
    /"entry".*\n.*"sum".*:2/,
  ],
])('%s is found', (_, files, found) => {
  expect(findBugs(files)).toMatch(found);
});

test.each<[name: string, files: Files]>([
  [
    'globals that scripts share',
    {
      'index.html':
        '<script src="a.js"></script><script src="lib/b.js"></script><script>start(); Shop.open(); count++; first(second)</script>',
      'a.js': `function start() { count = later(); } function later() { return 1; }
        Object.assign(window, { first: 1 }); globalThis['second'] = 2;`,
      'lib/b.js':
        '(function (root, make) { typeof define === "function" ? define(make) : (root.Shop = make()) })(this, () => ({}))',
    },
  ],
  [
    'names that the code asks for first',
    page(`if (typeof module !== 'undefined') module.exports = 1;
      if (window.plugin) plugin.start(); if ('gadget' in window) gadget();
      if (kivostrell.radio) kivostrell.radio.play(); kivostrell.light?.on(); kivostrell.db.ask?.();
      kivostrell.db.query.call(null, ''); const play = kivostrell.sound.play; play && kivostrell.sound.play();`),
  ],
  [
    'event handler attributes',
    page(
      `window.addTask = () => {}; document.body.innerHTML = '<b onclick="' + addTask + '(1)">';`,
      `<form onsubmit="event.preventDefault(); addTask(this.title.value); reset()">
        <input oninput="setCustomValidity(''); this.form.requestSubmit()" title="no onclick = 'x()'"></form>`,
      ' type="module"',
    ),
  ],
  [
    'elements that the browser names after their id',
    page(
      'document.body.innerHTML = "<i id=row" + 1 + "></i>"; sky.getContext("2d"); row1.remove()',
      '<canvas id=sky></canvas>',
    ),
  ],
  [
    'elements that scripts create',
    page(`const make = (tag, props) => Object.assign(document.createElement(tag), props);
      const toast = document.createElement('p'); toast.id = 'toast';
      document.body.append(toast, make('p', { id: 'sum' }));
      for (const name of ['day', 'week']) document.body.append(make('p', { id: 'tab-' + name }));
      for (const id of ['menu']) document.body.append(make('p', { id }));
      for (const id of ['toast', 'sum']) document.getElementById(id).hidden = true;
      document.getElementById('toast').remove(); document.getElementById('sum').remove();
      document.querySelector('#tab-day').click(); document.getElementById('menu').remove();`),
  ],
  [
    'elements that may be missing',
    page(`document.getElementById('a')?.remove();
      const b = document.getElementById('b'); if (b) b.remove();
      const all = { c: document.getElementById('c') }; if (!all.c) throw new Error(); all.c.remove();
      function show() { const d = document.getElementById('d'); if (d === null) return; d.remove(); } show();`),
  ],
  [
    'statements that only look wrong',
    page(`const run = kivostrell.db.exec; const order = 'name';
      run('CREATE TABLE IF NOT EXISTS teas (id INTEGER PRIMARY KEY, name TEXT)');
      run('ALTER TABLE teas ADD COLUMN seconds INTEGER'); run('CREATE INDEX later ON teas (seconds)');
      run('INSERT INTO teas (name, seconds) VALUES (?, ?)', ['a?', 1]); run('SELECT moon FROM teas ORDER BY ' + order);
      kivostrell.db.query("SELECT rowid, '?' FROM teas WHERE name = ?1 OR name = ?1", ['b']);
      document.title = 'Select a tea from teas'; run('SELECT * FROM other'); run(...['SELECT 1']);`),
  ],
  [
    'functions left over from an edit',
    page('function old() { older() } function older() { gone() }'),
  ],
  [
    'code that something else loads or compiles',
    {
      'index.html':
        '<script src="react.js"></script><script type="text/babel">const App = () => <p id="app" />;</script><script>App(); x.y()</script>',
      'react.js': 'var React = {}',
    },
  ],
  [
    'workers, packages and new syntax',
    {
      'index.html': `<script type="importmap">{}</script>${moduleElement}`,
      'code/app.js': `import { ref } from 'vue'; import data from './data.json' with { type: 'json' };
        class Box { #size = data; static { this.top = ref; } get size() { return this.#size ?? new.target; } }
        label: for await (const { a = 1, ...rest } of [new Box()]) { if (a) break label; console.log(rest, import.meta.url); }
        new Worker('code/worker.js'); new Temporal.PlainDate(2026, 1, 1); new webkitSpeechRecognition();`,
      'code/data.json': '{}',
      'code/worker.js': 'importScripts("x.js"); compute();',
    },
  ],
])('%s raise no alarm', (_, files) => {
  expect(findBugs(files, ['lodash'])).toBe('');
});

test('an id of many unknown parts is compared in linear time', () => {
  const made = `list.innerHTML = \`<a id="${`\${x}a`.repeat(5)}"></a>\`;`;
  const used = `document.getElementById('${'a'.repeat(150)}b').focus();`;
  const files = page(`const x = 1; ${made} ${used}`, '<p id="list"></p>');
  expect(cpuMsOf(() => findBugs(files))).toBeLessThan(1500);
});
