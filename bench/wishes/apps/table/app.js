import { $, ask, attempt } from './helpers.js';

let [columns, ...rows] = [[]];

function render() {
  const wanted = $('filter').value.toLowerCase();
  const shown = rows.filter((row) => row.join(' ').toLowerCase().includes(wanted));
  $('table').replaceChildren();
  for (const cells of [columns, ...shown]) {
    const line = $('table').insertRow();
    for (const text of cells) {
      line.appendChild(document.createElement(cells === columns ? 'th' : 'td')).textContent = text;
    }
  }
  $('clear').disabled = rows.length === 0;
}

async function store(lines) {
  const sql = 'INSERT OR REPLACE INTO sheet (id, lines) VALUES (1, ?)';
  await ask(kivostrell.db.exec(sql, [JSON.stringify(lines)]));
  [columns = [], ...rows] = lines;
  render();
}

$('filter').oninput = render;
$('clear').onclick = () =>
  confirm('Clear the table?') && attempt('The table was not cleared.', () => store([]));
$('import').onclick = () =>
  attempt('The file was not imported.', async () => {
    const file = await ask(kivostrell.fs.pick({ accept: ['.csv'] }));
    if (file) await store(Papa.parse(file.content, { skipEmptyLines: true }).data);
  });

await attempt('The table could not be read.', async () => {
  await ask(
    kivostrell.db.exec('CREATE TABLE IF NOT EXISTS sheet (id INTEGER PRIMARY KEY, lines TEXT)'),
  );
  const [saved] = (await ask(kivostrell.db.query('SELECT lines FROM sheet'))).rows;
  [columns = [], ...rows] = JSON.parse(saved?.lines ?? '[]');
  render();
});
