import { $, ask, attempt } from './helpers.js';

let notes = [];
let openId = null;

const titleOf = ({ text }) => text.trim().split('\n')[0].slice(0, 60) || 'Empty note';

function showList() {
  const wanted = $('find').value.toLowerCase();
  const shown = notes.filter(({ text }) => text.toLowerCase().includes(wanted));
  $('list').replaceChildren(
    ...shown.map((note) => {
      const link = document.createElement('button');
      link.textContent = titleOf(note);
      link.onclick = () => openNote(note.id);
      return link;
    }),
  );
}

function openNote(id) {
  openId = id;
  $('text').hidden = false;
  $('text').value = notes.find((note) => note.id === id).text;
  $('text').focus();
}

$('new').onclick = () =>
  attempt('The note was not created.', async () => {
    const { lastInsertRowid: id } = await ask(
      kivostrell.db.exec('INSERT INTO notes (text) VALUES (?)', ['']),
    );
    notes.unshift({ id, text: '' });
    showList();
    openNote(id);
  });

$('text').oninput = () => {
  const note = notes.find(({ id }) => id === openId);
  note.text = $('text').value;
  showList();
  clearTimeout(note.timer);
  note.timer = setTimeout(() => {
    attempt('The note was not saved.', () =>
      ask(kivostrell.db.exec('UPDATE notes SET text = ? WHERE id = ?', [note.text, note.id])),
    );
  }, 400);
};

$('find').oninput = showList;

await attempt('The notes could not be read.', async () => {
  await ask(
    kivostrell.db.exec(
      'CREATE TABLE IF NOT EXISTS notes (id INTEGER PRIMARY KEY, text TEXT NOT NULL)',
    ),
  );
  notes = (await ask(kivostrell.db.query('SELECT * FROM notes ORDER BY id DESC'))).rows;
  showList();
});
