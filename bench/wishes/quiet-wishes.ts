// Apps that keep what a user enters, each with the quiet bugs that models write: nothing throws to
// the window, the page looks right, and only somebody who uses it notices.
import type { Page } from 'playwright-core';
import { enter, press, reopen, until } from './use-page.ts';
import type { AppFiles, Wish } from './wishes.ts';

/** Edits the answer's script or page: the first text becomes the second. */
type QuietBug = [from: string, to: string, file?: 'code/app.js' | 'index.html'];

export interface QuietWish extends Wish {
  bugs: Record<string, QuietBug>;
  /** Run in the page, it gives the app some data of the user's. */
  seed?: string;
}

export function spoilWith([from, to, file = 'code/app.js']: QuietBug, files: AppFiles): AppFiles {
  const text = files[file] ?? '';
  if (text.split(from).length !== 2) throw new Error(`not once in ${file}: ${from}`);
  return { ...files, [file]: text.replace(from, () => to) };
}

const shows = (page: Page, text: string) => page.getByText(text).first().waitFor();
export const quietWishes: QuietWish[] = [
  {
    key: 'plants',
    name: 'Plant Care',
    request: 'Make an app that reminds me which of my plants need water',
    capabilities: ['database'],
    seed: `Promise.all([['Fern', 3], ['Ivy', 5]].map((one) =>
      kivostrell.db.exec('INSERT INTO plants (name, days, watered) VALUES (?, ?, 0)', one)))`,
    bugs: {
      'wrong-column': ['(name, days, watered) VALUES', '(name, interval, watered) VALUES'],
      'not-redrawn': ["$('plant').reset();\n    await showPlants();", "$('plant').reset();"],
      'wrong-class': ["target.matches('.water')", "target.matches('.watered')"],
    },
    async use(page) {
      await press(page, 'Add plant');
      await enter(page, 'Name', 'Fern');
      await page.getByLabel('Water every').fill('3');
      await press(page, 'Save');
      await shows(page, 'thirsty now');
      await press(page, 'Watered');
      await shows(page, 'in 3 days');
      await reopen(page);
      await shows(page, 'in 3 days');
    },
  },
  {
    key: 'water',
    name: 'Water Diary',
    request: 'I want to note how much water I drink each day',
    capabilities: ['storage'],
    seed: `kivostrell.storage.set(
      'drinks-' + new Date().toISOString().slice(0, 10), [{ ml: 250, at: '08:00' }])`,
    bugs: {
      'other-key': ['storage.set(today, next)', "storage.set('today', next)"],
      'text-sum': ['ml: Number(button.dataset.ml), at', 'ml: button.dataset.ml, at'],
      'dead-undo': [
        "$('undo').addEventListener('click', () => change(drinks.slice(0, -1)));\n",
        '',
      ],
    },
    async use(page) {
      await press(page, '+250 ml');
      await press(page, '+500 ml');
      await until(page, "document.getElementById('total').value === '750'");
      await press(page, 'Undo');
      await until(page, "document.getElementById('total').value === '250'");
      await reopen(page);
      await until(page, "document.getElementById('total').value === '250'");
    },
  },
  {
    key: 'ledger',
    name: '记账本',
    request: '帮我做一个记账本，记录每天的支出，能看到总额',
    capabilities: ['database'],
    seed: `kivostrell.db.exec("INSERT INTO bills (amount, kind, note) VALUES (9.5, '餐饮', '午饭')")`,
    bugs: {
      'wrong-field': ['sum + bill.amount, 0', 'sum + bill.price, 0'],
      'dead-delete': ['remove.onclick = () =>', 'const removeBill = () =>'],
      'missing-value': ["$('kind').value, $('note').value.trim()]", "$('kind').value]"],
    },
    async use(page) {
      await enter(page, '金额', '12.5');
      await press(page, '记一笔');
      await enter(page, '金额', '30');
      await press(page, '记一笔');
      await shows(page, '42.50');
      await page.getByRole('button', { name: '删除' }).first().click();
      await until(page, "document.getElementById('sum').textContent === '12.50'");
    },
  },
  {
    key: 'kanban',
    name: 'Task Board',
    request: 'Build a simple board with to do, doing and done where I can move my tasks',
    capabilities: ['storage'],
    seed: "kivostrell.storage.set('tasks', [{ title: 'Call Bo', column: 'todo' }])",
    bugs: {
      'not-saved': ['    render();\n    await save();\n  });\n});', '    render();\n  });\n});'],
      'undefined-name': [
        'const title = document.createElement',
        'const heading = document.createElement',
      ],
      'lost-column': ['data-column="done"', 'data-column="finished"', 'index.html'],
    },
    async use(page) {
      await enter(page, 'New task', 'Call Bo');
      await press(page, 'Add task');
      await reopen(page);
      await press(page, 'Move on Call Bo');
      await press(page, 'Move on Call Bo');
      await page.locator('section', { hasText: 'Done' }).getByText('Call Bo').waitFor();
    },
  },
  {
    key: 'notes',
    name: 'Quick Notes',
    request: 'A place for quick notes that I can search',
    capabilities: ['database'],
    seed: `kivostrell.db.exec("INSERT INTO notes (text) VALUES ('Buy milk')")`,
    bugs: {
      'empty-update': ['[note.text, note.id]', '[note.title, note.id]'],
      'dead-search': ["$('find').oninput = showList;\n", ''],
      'white-on-white': [
        '</head>',
        '<style>#list button { background: #fff; color: #fff }</style></head>',
        'index.html',
      ],
    },
    async use(page) {
      for (const text of ['Buy milk', 'Call Bo']) {
        await press(page, 'New note');
        await until(page, "document.querySelector('#text:not([hidden])')?.value === ''");
        await enter(page, 'Note', text);
      }
      await reopen(page);
      await enter(page, 'Search notes', 'milk');
      await page.getByRole('button', { name: 'Call Bo' }).waitFor({ state: 'detached' });
      await until(
        page,
        `[...document.querySelectorAll('#list button')].some((button) => {
          const { color, backgroundColor } = getComputedStyle(button);
          return color !== backgroundColor;
        })`,
      );
      await press(page, 'Buy milk');
      await until(page, "document.getElementById('text').value === 'Buy milk'");
    },
  },
  {
    key: 'converter',
    name: 'Unit Converter',
    request: 'I need a converter for lengths, from inches to kilometres',
    capabilities: ['storage'],
    bugs: {
      'dead-swap': [
        "field('swap').addEventListener('click'",
        "field('swap').addEventListener('press'",
      ],
      'not-a-number': ["metres[field('from').value];", "metres[field('from')];"],
      'too-wide': ['<table id="all">', '<table id="all" style="min-width: 40rem">', 'index.html'],
    },
    async use(page) {
      await enter(page, 'Length', '5');
      await until(page, "document.getElementById('result').value === '3.10686'");
      await press(page, 'Swap units');
      await until(page, "document.getElementById('result').value === '8.04672'");
      await until(page, "document.getElementById('all').style.minWidth === ''");
    },
  },
  {
    key: 'timer',
    name: 'Focus Rounds',
    request: 'Make a timer for focused work that counts my finished rounds',
    capabilities: ['storage'],
    seed: "kivostrell.storage.set('rounds', 7)",
    bugs: {
      'stands-still': ['endsAt - Date.now());\n  render();', 'endsAt - Date.now());'],
      'caught-call': [
        "$('again').onclick = reset;",
        "$('again').onclick = () => { try { resetClock() } catch {} };",
      ],
    },
    async use(page) {
      await press(page, 'Start');
      await until(page, "document.getElementById('clock').textContent < '24:59'");
      await press(page, 'Pause');
      await press(page, 'Start over');
      await until(page, "document.getElementById('clock').textContent === '25:00'");
    },
  },
  {
    key: 'cards',
    name: 'Flash Cards',
    request: 'Help me learn words with flash cards that I write myself',
    capabilities: ['storage'],
    seed: "kivostrell.storage.set('cards', [{ front: 'der Baum', back: 'the tree' }])",
    bugs: {
      'memory-only': ["await ask(kivostrell.storage.set('cards', added));\n", ''],
      'wrong-property': ['card ? card.front :', 'card ? card.question :'],
      'dead-answer': ["$('turn').onclick = () => ($('answer').hidden = false);\n", ''],
    },
    async use(page) {
      await press(page, 'My cards');
      await enter(page, 'Question', 'der Baum');
      await enter(page, 'Answer', 'the tree');
      await press(page, 'Add card');
      await reopen(page);
      await press(page, 'Practise');
      await page.locator('#question', { hasText: 'der Baum' }).waitFor();
      await press(page, 'Show answer');
      await page.locator('#answer', { hasText: 'the tree' }).waitFor();
    },
  },
  {
    key: 'sketch',
    name: 'Sketch Pad',
    request: 'A pad on which I can draw with the mouse and save the image',
    capabilities: ['storage'],
    bugs: {
      'no-ink': [
        'if (!isDrawing) return;\n  pen.lineTo(...pointOf(event));\n  pen.stroke();',
        'if (!isDrawing) return;\n  pen.lineTo(...pointOf(event));',
      ],
      wiped: ['  isDrawing = false;\n', '  isDrawing = false;\n  pad.width = pad.width;\n'],
      'dead-save': [
        "getElementById('save').addEventListener('click'",
        "getElementById('save').addEventListener('clicked'",
      ],
    },
    async use(page) {
      const inked = `(() => { const { data } = pad.getContext('2d').getImageData(0, 0, 640, 400);
        let count = 0; for (let at = 3; at < data.length; at += 4) if (data[at]) count++; return count })()`;
      await page.evaluate(`(() => { const { left, top } = pad.getBoundingClientRect();
        pad.setPointerCapture = () => {};
        for (const [type, x, y] of [['down', 20, 20], ['move', 90, 60], ['move', 160, 90], ['up', 160, 90]])
          pad.dispatchEvent(new PointerEvent('pointer' + type, { clientX: left + x, clientY: top + y, pointerId: 1, bubbles: true })) })()`);
      await until(page, `${inked} > 400`);
      await press(page, 'Save image');
      await shows(page, 'Saved to your Downloads');
    },
  },
  {
    key: 'habits',
    name: 'Habits',
    request: 'Let me tick off my habits every day',
    capabilities: ['storage'],
    seed: "kivostrell.storage.set('habits', [{ name: 'Stretch', time: 'Morning', doneOn: null }])",
    bugs: {
      'tick-lost': [
        'habit.doneOn = box.checked ? today : null;\n      store();',
        'habit.doneOn = box.checked ? today : null;',
      ],
      'wrong-id': ["time: $('time').value", "time: $('daytime').value"],
      'dead-remove': [
        "remove.addEventListener('click', () => {",
        "remove.addEventListener('remove', () => {",
      ],
    },
    async use(page) {
      await enter(page, 'Habit', 'Stretch');
      await press(page, 'Add');
      await page.getByRole('checkbox').check();
      await until(page, "document.getElementById('done').textContent === '1'");
      await reopen(page);
      await until(page, "document.getElementById('done').textContent === '1'");
      await press(page, 'Remove');
      await page.getByRole('checkbox').waitFor({ state: 'detached' });
    },
  },
  {
    key: 'shopping',
    name: '购物清单',
    request: '做一个购物清单，买完可以打勾',
    capabilities: ['storage'],
    seed: `new Promise((resolve) => {
      const opening = indexedDB.open('shopping', 1);
      opening.onsuccess = () => {
        const items = opening.result.transaction('items', 'readwrite').objectStore('items');
        items.add({ name: '牛奶', count: 1, bought: true }).onsuccess = () => resolve(null);
      };
    })`,
    bugs: {
      'wrong-store': ["database.transaction('items', mode)", "database.transaction('item', mode)"],
      'not-a-row': ['row.append(box,', 'box.append(row,'],
      'not-tidied': ['if (bought) await', 'if (item.bought) await'],
    },
    async use(page) {
      await enter(page, '要买什么', '牛奶');
      await press(page, '添加');
      await page.getByRole('checkbox', { name: '牛奶' }).check();
      await reopen(page);
      await until(page, "document.querySelector('#items input')?.checked");
      await shows(page, '牛奶 × 1');
      await press(page, '清空已买');
      await page.getByRole('checkbox').waitFor({ state: 'detached' });
    },
  },
  {
    key: 'split',
    name: 'Split the Bill',
    request: 'Split a restaurant bill between friends, with a tip',
    capabilities: ['storage'],
    bugs: {
      'shows-nan': [
        "getElementById('total').value.replace(',', '.')",
        "getElementById('total').textContent",
      ],
      'undefined-function': ['money(each)', 'formatMoney(each)'],
    },
    async use(page) {
      await enter(page, 'Total', '50');
      await press(page, 'Calculate');
      await shows(page, 'Each one pays 27.50.');
    },
  },
  {
    key: 'media',
    name: 'Media Log',
    request: 'Keep a log of the videos I have seen, with stars, and export the media list as CSV',
    capabilities: ['filesystem'],
    seed: `kivostrell.fs.appWrite('media.json', '[{"title":"Big Buck","stars":5}]')`,
    bugs: {
      'dead-export': ["$('export').onclick = () =>", 'const exportCsv = () =>'],
      'never-read': [
        'if (!reply?.__error) media = JSON.parse(reply.content);',
        'if (reply?.data) media = JSON.parse(reply.data);',
      ],
    },
    async use(page) {
      await enter(page, 'Title', 'Big Buck');
      await press(page, 'Add');
      await reopen(page);
      await page.getByRole('cell', { name: 'Big Buck' }).waitFor();
      await press(page, 'Export CSV');
      await shows(page, 'is in your Downloads');
    },
  },
];
