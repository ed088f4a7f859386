import { $, ask, attempt } from './helpers.js';

const day = 86_400_000;

function rowOf({ id, name, days, watered }) {
  const dueIn = Math.ceil((watered + days * day - Date.now()) / day);
  const row = document.createElement('li');
  row.className = 'row';
  row.innerHTML = '<b></b> <small></small> <button type="button" class="water">Watered</button>';
  row.querySelector('b').textContent = name;
  row.querySelector('small').textContent = dueIn > 0 ? `in ${dueIn} days` : 'thirsty now';
  row.querySelector('.water').dataset.id = id;
  return row;
}

async function showPlants() {
  const { rows } = await ask(kivostrell.db.query('SELECT * FROM plants ORDER BY name'));
  $('plants').replaceChildren(...rows.map(rowOf));
  $('empty').hidden = rows.length > 0;
}

$('add').onclick = () => $('editor').showModal();
$('cancel').onclick = () => $('editor').close();

$('plant').onsubmit = (event) => {
  event.preventDefault();
  const { name, days } = Object.fromEntries(new FormData($('plant')));
  $('editor').close();
  attempt('The plant was not saved.', async () => {
    await ask(
      kivostrell.db.exec('INSERT INTO plants (name, days, watered) VALUES (?, ?, 0)', [
        name,
        +days,
      ]),
    );
    $('plant').reset();
    await showPlants();
  });
};

$('plants').onclick = ({ target }) => {
  if (!target.matches('.water')) return;
  attempt('The plant was not updated.', async () => {
    await ask(
      kivostrell.db.exec('UPDATE plants SET watered = ? WHERE id = ?', [
        Date.now(),
        target.dataset.id,
      ]),
    );
    await showPlants();
  });
};

await attempt('The plants could not be read.', async () => {
  await ask(
    kivostrell.db.exec(
      'CREATE TABLE IF NOT EXISTS plants (id INTEGER PRIMARY KEY, name TEXT, days INTEGER, watered INTEGER)',
    ),
  );
  await showPlants();
});
