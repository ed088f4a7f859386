const DAY = 86400000;
const list = document.querySelector('#plants');
const form = document.querySelector('#add');
const summary = document.querySelector('#summary');

async function ask(call) {
  const reply = await call;
  if (reply?.__error) {
    summary.textContent = `That didn't work: ${reply.message}`;
    throw new Error(reply.message);
  }
  return reply;
}

// Days are stored as 2026-03-04 and counted from noon to noon, so that clock changes don't matter.
const toText = (date) => date.toLocaleDateString('sv');
const noon = (text) => new Date(`${text}T12:00:00`);
const addDays = (text, days) => {
  const date = noon(text);
  date.setDate(date.getDate() + days);
  return toText(date);
};
const today = () => toText(new Date());
const daysUntil = (text) => Math.round((noon(text) - noon(today())) / DAY);

function when(days) {
  if (days === 0) return 'Needs water today';
  if (days < 0) return days === -1 ? 'One day overdue' : `${-days} days overdue`;
  return days === 1 ? 'Next water tomorrow' : `Next water in ${days} days`;
}

async function draw() {
  const { rows } = await ask(kivostrell.db.query('SELECT * FROM plants'));
  const plants = rows
    .map((plant) => ({ ...plant, left: daysUntil(addDays(plant.last, plant.days)) }))
    .sort((a, b) => a.left - b.left || a.name.localeCompare(b.name));
  const dry = plants.filter((plant) => plant.left <= 0).length;
  summary.textContent =
    plants.length === 0
      ? 'Add your first plant below.'
      : dry === 0
        ? 'Nobody is thirsty today.'
        : `${dry} of ${plants.length} need water today.`;
  list.replaceChildren(
    ...plants.map((plant) => {
      const item = document.createElement('li');
      item.classList.toggle('dry', plant.left <= 0);
      const text = document.createElement('div');
      const note = document.createElement('small');
      note.textContent = `${when(plant.left)} · every ${plant.days} days`;
      text.append(plant.name, note);
      const button = (label, action) => {
        const one = document.createElement('button');
        one.textContent = label;
        one.setAttribute('aria-label', `${label}: ${plant.name}`);
        one.onclick = action;
        return one;
      };
      item.append(
        text,
        button('Watered', () => water(plant, today())),
        button('Yesterday', () => water(plant, addDays(today(), -1))),
        button('Remove', () => remove(plant)),
      );
      return item;
    }),
  );
}

async function water(plant, day) {
  await ask(kivostrell.db.exec('UPDATE plants SET last = ? WHERE id = ?', [day, plant.id]));
  await draw();
}

async function remove(plant) {
  if (!confirm(`Remove ${plant.name} from the list?`)) return;
  await ask(kivostrell.db.exec('DELETE FROM plants WHERE id = ?', [plant.id]));
  await draw();
}

form.onsubmit = async (event) => {
  event.preventDefault();
  const { name, days, last } = Object.fromEntries(new FormData(form));
  const values = [name.trim(), Number(days), last];
  await ask(kivostrell.db.exec('INSERT INTO plants (name, days, last) VALUES (?, ?, ?)', values));
  form.reset();
  form.last.value = today();
  form.name.focus();
  await draw();
};

form.last.value = today();
form.last.max = today();
await ask(
  kivostrell.db.exec(
    'CREATE TABLE IF NOT EXISTS plants (id INTEGER PRIMARY KEY, name TEXT, days INTEGER, last TEXT)',
  ),
);
await draw();
