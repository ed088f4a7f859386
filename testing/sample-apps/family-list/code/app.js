const find = (id) => document.getElementById(id);
let removed;
let hiding;

function draw({ items }) {
  const open = items.filter((item) => !item.isBought).length;
  const summary = open === 1 ? '1 thing to buy' : `${open} things to buy`;
  find('summary').textContent = items.length === 0 ? 'Nothing to buy' : open ? summary : 'All done';
  const rows = new Map([...find('items').children].map((row) => [row.dataset.id, row]));
  for (const item of items) {
    const row = rows.get(item.id) ?? addRow(item);
    row.querySelector('input').checked = item.isBought;
    rows.delete(item.id);
  }
  for (const row of rows.values()) row.remove();
}

function addRow({ id, name }) {
  const row = document.createElement('li');
  row.dataset.id = id;
  row.innerHTML =
    '<label><input type="checkbox" /> <span></span></label><button type="button">Delete</button>';
  row.querySelector('span').textContent = name;
  const box = row.querySelector('input');
  box.addEventListener('change', () => {
    const isBought = box.checked;
    change((items) => items.map((item) => (item.id === id ? { ...item, isBought } : item)));
  });
  const button = row.querySelector('button');
  button.setAttribute('aria-label', `Delete ${name}`);
  button.addEventListener('click', () => remove(id));
  return find('items').appendChild(row);
}

const change = (update) =>
  mutateState(({ items }) => ({ items: update(items) })).then(
    () => showProblem(''),
    () => showProblem('That could not be saved. Try again in a moment.'),
  );

function showProblem(text) {
  find('problem').textContent = text;
  find('problem').hidden = !text;
}

function remove(id) {
  removed = state.items.find((item) => item.id === id);
  change((items) => items.filter((item) => item.id !== id));
  find('undo').firstElementChild.textContent = `${removed.name} is gone.`;
  find('undo').hidden = false;
  clearTimeout(hiding);
  hiding = setTimeout(() => (find('undo').hidden = true), 8000);
  find('name').focus();
}

find('undo').lastElementChild.addEventListener('click', () => {
  change((items) => [...items, removed]);
  find('undo').hidden = true;
});

find('add').addEventListener('submit', (event) => {
  event.preventDefault();
  const name = find('name').value.trim();
  if (!name) return;
  change((items) => [...items, { id: crypto.randomUUID(), name, isBought: false }]);
  find('name').value = '';
});

QV.subscribe(draw);
initState({ items: [] }).then(draw, () =>
  showProblem('The list could not be loaded. Open the app again.'),
);
