import { expect, test } from 'vitest';
import { loadPage } from './load-page.ts';
import { listUnsetMembers } from './unset-members.ts';

function findUnset(code: string, markup = ''): string {
  const page = `${markup}<script>${code}</script>`;
  const files = { files: new Map([['index.html', { kind: 'text' as const, content: page }]]) };
  return listUnsetMembers(loadPage(files, { entry: 'index.html' }))
    .map(({ name, file, line }) => `${name} at ${file}:${line}`)
    .join();
}

const bills = 'const bills = [{ amount: 5 }];\nlet sum = 0;\n';

test.each<[name: string, code: string, markup?: string]>([
  ['its own name', `${bills}for (const bill of bills) sum += bill.amount;`],
  ['a default', `${bills}for (const bill of bills) sum += bill.price || 0;`],
  ['a question', `${bills}if (bills[0].price) sum = 1;`],
  ['a column', "show('SELECT price FROM bills'); function show(rows) { alert(rows[0].price) }"],
  ['a form field', 'alert(Object.fromEntries(new FormData(form)).price)', '<input name="price">'],
  [
    'a name in a text',
    "const set = (one, key) => { one[key] = 1 }; set(bills, 'price'); alert(bills.price)",
  ],
  [
    'data from outside',
    "fetch('/bills').then((reply) => reply.json()).then((all) => alert(all.price))",
  ],
])('a member with %s is no finding', (_name, code, markup) => {
  expect(findUnset(code, markup)).toBe('');
});

test('a member that nothing sets is found, whatever else has its name', () => {
  const code = `${bills}const $ = (id) => document.getElementById(id);
for (const bill of bills) sum += bill.price;
$('price').hidden = true;`;
  expect(findUnset(code, '<p id="price">No price yet</p>')).toBe('price at index.html:4');
});
