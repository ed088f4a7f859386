const metres = { mm: 0.001, cm: 0.01, m: 1, km: 1000, inch: 0.0254, foot: 0.3048, mile: 1609.344 };
const field = (id) => document.getElementById(id);
const format = (number) =>
  new Intl.NumberFormat('en', { maximumSignificantDigits: 6 }).format(number);

for (const id of ['from', 'to']) {
  field(id).append(...Object.keys(metres).map((unit) => new Option(unit)));
}
field('from').value = 'km';
field('to').value = 'mile';

function convert() {
  const length = field('value').valueAsNumber * metres[field('from').value];
  if (Number.isNaN(length)) {
    field('result').value = '?';
    field('all').replaceChildren();
    return;
  }
  field('result').value = format(length / metres[field('to').value]);
  field('all').innerHTML = Object.entries(metres)
    .map(([unit, size]) => `<tr><td>${unit}</td><td>${format(length / size)}</td></tr>`)
    .join('');
}

field('form').addEventListener('input', convert);
field('form').addEventListener('submit', (event) => event.preventDefault());
field('swap').addEventListener('click', () => {
  [field('from').value, field('to').value] = [field('to').value, field('from').value];
  convert();
});
convert();
