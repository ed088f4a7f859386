import { $, ask, attempt } from './helpers.js';

const today = `drinks-${new Date().toISOString().slice(0, 10)}`;
let drinks = [];

function render() {
  const total = drinks.reduce((sum, { ml }) => sum + ml, 0);
  $('total').value = total;
  $('bar').value = total;
  $('drinks').innerHTML = drinks.map(({ ml, at }) => `<li>${ml} ml at ${at}</li>`).join('');
}

const change = (next) =>
  attempt('This was not saved.', async () => {
    await ask(kivostrell.storage.set(today, next));
    drinks = next;
    render();
  });

for (const button of document.querySelectorAll('[data-ml]')) {
  button.addEventListener('click', () => {
    const at = new Date().toTimeString().slice(0, 5);
    change([...drinks, { ml: Number(button.dataset.ml), at }]);
  });
}
$('undo').addEventListener('click', () => change(drinks.slice(0, -1)));
$('reset').addEventListener('click', () => change([]));

await attempt('The diary could not be read.', async () => {
  drinks = (await ask(kivostrell.storage.get(today))).value ?? [];
  render();
});
