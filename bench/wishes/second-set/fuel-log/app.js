const $ = (selector) => document.querySelector(selector);
const dialog = $('dialog');
const form = $('dialog form');
const dollars = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD' });

const run = async (method, sql, values) => {
  const reply = await kivostrell.db[method](sql, values);
  if (reply.__error) throw new Error(reply.message);
  return reply;
};

// Each full tank is measured from the full one before it, with everything filled in between.
function withMileage(stops) {
  let lastFull = null;
  let gallons = 0;
  return stops.map((stop) => {
    gallons += stop.gallons;
    if (!stop.full) return stop;
    const mpg = lastFull === null ? null : (stop.miles - lastFull) / gallons;
    lastFull = stop.miles;
    gallons = 0;
    return { ...stop, mpg };
  });
}

function drawChart(tanks) {
  $('#chart-box').hidden = tanks.length < 2;
  const shown = tanks.slice(-12);
  const top = Math.max(...shown.map(({ mpg }) => mpg));
  const step = 600 / shown.length;
  const width = Math.min(step - 10, 60);
  $('#chart').setAttribute(
    'aria-label',
    `Miles per gallon: ${shown.map(({ mpg }) => mpg.toFixed(1)).join(', ')}`,
  );
  $('#chart').innerHTML = shown
    .map(({ mpg }, i) => {
      const height = (mpg / top) * 140;
      const middle = (i + 0.5) * step;
      return `<rect x="${middle - width / 2}" y="${175 - height}" width="${width}" height="${height}" rx="5" />
        <text x="${middle}" y="${167 - height}">${mpg.toFixed(1)}</text>`;
    })
    .join('');
}

async function draw() {
  const { rows } = await run('query', 'SELECT * FROM stops ORDER BY miles');
  const stops = withMileage(rows);
  $('#empty').hidden = stops.length > 0;
  $('table').hidden = stops.length === 0;
  $('tbody').innerHTML = stops
    .toReversed()
    .map(
      ({ id, miles, gallons, paid, full, mpg }) => `<tr>
        <td>${miles.toLocaleString('en-US')}</td><td>${gallons}</td><td>${dollars.format(paid)}</td>
        <td>${full ? (mpg?.toFixed(1) ?? 'first') : 'not full'}</td>
        <td><button data-id="${id}" aria-label="Delete the fill-up at ${miles} miles">×</button></td></tr>`,
    )
    .join('');
  drawChart(stops.filter(({ mpg }) => mpg > 0));
}

$('#open').onclick = () => {
  form.reset();
  dialog.showModal();
};
$('#cancel').onclick = () => dialog.close();

form.onsubmit = async () => {
  const { miles, gallons, paid, full } = form;
  await run('exec', 'INSERT INTO stops (miles, gallons, paid, full) VALUES (?, ?, ?, ?)', [
    Number(miles.value),
    Number(gallons.value),
    Number(paid.value),
    full.checked ? 1 : 0,
  ]);
  draw();
};

$('tbody').onclick = async ({ target }) => {
  if (!target.dataset.id || !confirm('Delete this fill-up?')) return;
  await run('exec', 'DELETE FROM stops WHERE id = ?', [Number(target.dataset.id)]);
  draw();
};

await run(
  'exec',
  'CREATE TABLE IF NOT EXISTS stops (id INTEGER PRIMARY KEY, miles REAL, gallons REAL, paid REAL, full INTEGER)',
);
draw();
