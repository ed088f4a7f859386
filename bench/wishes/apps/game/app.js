import { $, ask, attempt } from './helpers.js';

const sky = $('sky').getContext('2d');
let best = 0;
let round;

function start() {
  round = { basket: 160, star: { x: 160, y: 0 }, score: 0, lives: 3 };
  $('veil').hidden = true;
}

function land() {
  if (Math.abs(round.star.x - round.basket) < 40) round.score++;
  else round.lives--;
  round.star = { x: 20 + Math.random() * 280, y: 0 };
  if (round.score <= best) return;
  best = round.score;
  attempt('The best score was not saved.', async () => {
    await ask(kivostrell.storage.set('best', best));
    $('best').textContent = best;
  });
}

function advance(elapsedMs) {
  round.star.y += elapsedMs / 4;
  if (round.star.y > 220) land();
  sky.clearRect(0, 0, 320, 240);
  sky.fillStyle = '#0f766e';
  sky.fillRect(round.basket - 40, 224, 80, 12);
  sky.fillRect(round.star.x - 6, round.star.y, 12, 12);
  $('score').textContent = round.score;
  $('veil').hidden = round.lives > 0;
}

let lastFrame = 0;
function onFrame(now) {
  if (round?.lives > 0) advance(Math.min(now - lastFrame, 100));
  lastFrame = now;
  requestAnimationFrame(onFrame);
}
requestAnimationFrame(onFrame);

$('play').onclick = start;
$('restart').onclick = start;
addEventListener('keydown', ({ key }) => {
  const step = { ArrowLeft: -24, ArrowRight: 24 }[key];
  if (round && step) round.basket = Math.max(40, Math.min(280, round.basket + step));
});

await attempt('The best score could not be read.', async () => {
  best = (await ask(kivostrell.storage.get('best'))).value ?? 0;
  $('best').textContent = best;
});
