const $ = (id) => document.getElementById(id);
const usd = (amount) => amount.toLocaleString('en-US', { style: 'currency', currency: 'USD' });

async function sql(text, ...values) {
  const method = text.startsWith('SELECT') ? 'query' : 'exec';
  const reply = await kivostrell.db[method](text, values);
  if (reply.__error) throw new Error(reply.message);
  return reply.rows;
}

function minutesBetween(from, to) {
  const [a, b] = [from, to].map((time) => {
    const [hours, minutes] = time.split(':').map(Number);
    return hours * 60 + minutes;
  });
  return b > a ? b - a : b - a + 24 * 60;
}

const earned = ({ start, end, rate }) => (minutesBetween(start, end) / 60) * rate;

function asHours(minutes) {
  const rest = minutes % 60;
  return `${Math.floor(minutes / 60)} h${rest ? ` ${rest} min` : ''}`;
}

function line(title, note, amount, label, action) {
  const item = document.createElement('li');
  const text = document.createElement('span');
  const small = document.createElement('small');
  small.textContent = note;
  text.append(title, small);
  const sum = document.createElement('b');
  sum.textContent = usd(amount);
  item.append(text, sum);
  if (label) {
    const button = document.createElement('button');
    button.textContent = label;
    button.setAttribute('aria-label', `${label}: ${title}`);
    button.onclick = action;
    item.append(button);
  }
  return item;
}

async function refresh() {
  const families = await sql('SELECT * FROM families ORDER BY name');
  const visits = await sql(
    'SELECT visits.*, name, rate FROM visits JOIN families ON families.id = family ORDER BY day DESC, start DESC',
  );
  const chosen = $('log').family.value;
  $('log').family.replaceChildren(...families.map(({ id, name }) => new Option(name, id)));
  if (chosen) $('log').family.value = chosen;
  $('log').hidden = families.length === 0;
  $('first').hidden = families.length > 0;

  $('visits').replaceChildren(
    ...visits.map((visit) => {
      const day = new Date(`${visit.day}T12:00`).toLocaleDateString('en-US', {
        weekday: 'short',
        month: 'short',
        day: 'numeric',
      });
      const note = `${day}, ${visit.start} to ${visit.end}, ${asHours(minutesBetween(visit.start, visit.end))}${visit.paid ? ', paid' : ''}`;
      const item = line(visit.name, note, earned(visit), 'Delete', async () => {
        if (!confirm('Delete this evening?')) return;
        await sql('DELETE FROM visits WHERE id = ?', visit.id);
        refresh();
      });
      item.classList.toggle('paid', visit.paid === 1);
      return item;
    }),
  );

  $('owing').replaceChildren(
    ...families.map(({ id, name, rate }) => {
      const open = visits.filter((visit) => visit.family === id && !visit.paid);
      const total = open.reduce((sum, visit) => sum + earned(visit), 0);
      const evenings = open.length === 1 ? '1 evening' : `${open.length} evenings`;
      return line(
        name,
        `${usd(rate)} an hour, ${evenings} open`,
        total,
        total > 0 ? 'Has paid' : '',
        async () => {
          await sql('UPDATE visits SET paid = 1 WHERE family = ?', id);
          refresh();
        },
      );
    }),
  );
}

function openTab(name) {
  for (const tab of document.querySelectorAll('[role=tab]')) {
    const isOpen = tab.getAttribute('aria-controls') === name;
    tab.setAttribute('aria-selected', isOpen);
    $(tab.getAttribute('aria-controls')).hidden = !isOpen;
  }
}
for (const tab of document.querySelectorAll('[role=tab]')) {
  tab.onclick = () => openTab(tab.getAttribute('aria-controls'));
}

$('log').onsubmit = async (event) => {
  event.preventDefault();
  const { family, day, from, to } = event.target;
  await sql(
    'INSERT INTO visits (family, day, start, end, paid) VALUES (?, ?, ?, ?, 0)',
    Number(family.value),
    day.value,
    from.value,
    to.value,
  );
  refresh();
};

$('new-family').onsubmit = async (event) => {
  event.preventDefault();
  const { name, rate } = event.target;
  await sql(
    'INSERT INTO families (name, rate) VALUES (?, ?)',
    name.value.trim(),
    Number(rate.value),
  );
  event.target.reset();
  refresh();
};

openTab('evenings');
$('log').day.value = new Date().toLocaleDateString('sv');
await sql('CREATE TABLE IF NOT EXISTS families (id INTEGER PRIMARY KEY, name TEXT, rate REAL)');
await sql(
  'CREATE TABLE IF NOT EXISTS visits (id INTEGER PRIMARY KEY, family INTEGER, day TEXT, start TEXT, end TEXT, paid INTEGER)',
);
await refresh();
