import { $, ask, attempt } from './helpers.js';

const columns = ['todo', 'doing', 'done'];
let tasks = [];

function buttonFor(task, step, label) {
  const button = document.createElement('button');
  button.type = 'button';
  button.textContent = step > 0 ? '→' : '←';
  button.setAttribute('aria-label', `${label} ${task.title}`);
  button.disabled = !columns[columns.indexOf(task.column) + step];
  button.addEventListener('click', () => move(task, step));
  return button;
}

function render() {
  document.querySelectorAll('.card').forEach((card) => card.remove());
  for (const task of tasks) {
    const card = document.createElement('div');
    card.className = 'card';
    const title = document.createElement('span');
    title.textContent = task.title;
    card.append(buttonFor(task, -1, 'Move back'), title, buttonFor(task, 1, 'Move on'));
    document.querySelector(`[data-column="${task.column}"]`).append(card);
  }
}

const save = () => ask(kivostrell.storage.set('tasks', tasks));

function move(task, step) {
  attempt('The task was not moved.', async () => {
    task.column = columns[columns.indexOf(task.column) + step];
    render();
    await save();
  });
}

$('new-task').addEventListener('submit', (event) => {
  event.preventDefault();
  const title = $('title').value.trim();
  if (!title) return;
  attempt('The task was not saved.', async () => {
    tasks.push({ title, column: 'todo' });
    $('title').value = '';
    render();
    await save();
  });
});

await attempt('The tasks could not be read.', async () => {
  tasks = (await ask(kivostrell.storage.get('tasks'))).value ?? [];
  render();
});
