const { db } = window.kivostrell;
const form = document.querySelector('#add');
const input = document.querySelector('#text');
const list = document.querySelector('#notes');

async function showNotes() {
  const { rows } = await db.query('SELECT text FROM notes ORDER BY id DESC');
  const items = rows.map(({ text }) => {
    const item = document.createElement('li');
    item.textContent = text;
    return item;
  });
  list.replaceChildren(...items);
}

form.addEventListener('submit', async (event) => {
  event.preventDefault();
  const text = input.value.trim();
  if (!text) return;
  await db.exec('INSERT INTO notes (text) VALUES (?)', [text]);
  input.value = '';
  await showNotes();
});

db.exec('CREATE TABLE IF NOT EXISTS notes (id INTEGER PRIMARY KEY, text TEXT NOT NULL)').then(
  showNotes,
);
