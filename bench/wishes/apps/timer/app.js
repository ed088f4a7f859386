import { $, ask, attempt } from './helpers.js';

let leftMs = 25 * 60_000;
let endsAt;
let ticker;

function render() {
  const seconds = Math.ceil(leftMs / 1000);
  const digits = [Math.floor(seconds / 60), seconds % 60].map((part) =>
    String(part).padStart(2, '0'),
  );
  $('clock').textContent = digits.join(':');
  $('toggle').textContent = ticker ? 'Pause' : 'Start';
}

function stop() {
  clearInterval(ticker);
  ticker = undefined;
  render();
}

function tick() {
  leftMs = Math.max(0, endsAt - Date.now());
  render();
  if (leftMs > 0) return;
  stop();
  attempt('The round was not counted.', async () => {
    const rounds = Number($('rounds').textContent) + 1;
    await ask(kivostrell.storage.set('rounds', rounds));
    $('rounds').textContent = rounds;
  });
}

function reset() {
  stop();
  leftMs = $('minutes').valueAsNumber * 60_000 || 60_000;
  render();
}

$('toggle').onclick = () => {
  if (ticker) return stop();
  endsAt = Date.now() + leftMs;
  ticker = setInterval(tick, 200);
  render();
};
$('again').onclick = reset;
$('minutes').onchange = reset;

await attempt('Your rounds could not be read.', async () => {
  $('rounds').textContent = (await ask(kivostrell.storage.get('rounds'))).value ?? 0;
});
