import { $, ask, attempt } from './helpers.js';

const today = new Date().toDateString();
let habits = [];

function render() {
  $('habits').replaceChildren();
  for (const habit of habits) {
    const item = document.createElement('li');
    const label = document.createElement('label');
    const box = Object.assign(document.createElement('input'), { type: 'checkbox' });
    box.checked = habit.doneOn === today;
    box.addEventListener('change', () => {
      habit.doneOn = box.checked ? today : null;
      store();
    });
    label.append(box, ` ${habit.name} (${habit.time})`);
    const remove = document.createElement('button');
    remove.type = 'button';
    remove.textContent = 'Remove';
    remove.addEventListener('click', () => {
      habits = habits.filter((one) => one !== habit);
      store();
    });
    item.append(label, remove);
    $('habits').append(item);
  }
  $('done').textContent = habits.filter(({ doneOn }) => doneOn === today).length;
}

function store() {
  render();
  return attempt('This was not saved.', () => ask(kivostrell.storage.set('habits', habits)));
}

$('habit').addEventListener('submit', (event) => {
  event.preventDefault();
  const name = $('name').value.trim();
  if (name === '') {
    $('status').textContent = 'Give the habit a name.';
    return;
  }
  habits.push({ name, time: $('time').value, doneOn: null });
  $('name').value = '';
  store();
});

await attempt('Your habits could not be read.', async () => {
  habits = (await ask(kivostrell.storage.get('habits'))).value ?? [];
  render();
});
