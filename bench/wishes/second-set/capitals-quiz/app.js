const capitals = {
  Albania: 'Tirana',
  Austria: 'Vienna',
  Belgium: 'Brussels',
  Bulgaria: 'Sofia',
  Croatia: 'Zagreb',
  Denmark: 'Copenhagen',
  Estonia: 'Tallinn',
  Finland: 'Helsinki',
  France: 'Paris',
  Germany: 'Berlin',
  Greece: 'Athens',
  Hungary: 'Budapest',
  Iceland: 'Reykjavik',
  Ireland: 'Dublin',
  Italy: 'Rome',
  Latvia: 'Riga',
  Lithuania: 'Vilnius',
  Norway: 'Oslo',
  Poland: 'Warsaw',
  Portugal: 'Lisbon',
  Romania: 'Bucharest',
  Serbia: 'Belgrade',
  Slovakia: 'Bratislava',
  Slovenia: 'Ljubljana',
  Spain: 'Madrid',
  Sweden: 'Stockholm',
  Switzerland: 'Bern',
  Ukraine: 'Kyiv',
};
const ROUND = 10;
const el = Object.fromEntries([...document.querySelectorAll('[id]')].map((one) => [one.id, one]));

let queue = [];
let missed = new Set();
let isAnswered = false;

function show(view) {
  for (const one of ['welcome', 'quiz', 'end']) el[one].hidden = one !== view;
}

function shuffle(list) {
  const copy = [...list];
  for (let i = copy.length - 1; i > 0; i--) {
    const j = Math.floor(Math.random() * (i + 1));
    [copy[i], copy[j]] = [copy[j], copy[i]];
  }
  return copy;
}

function start() {
  queue = shuffle(Object.keys(capitals)).slice(0, ROUND);
  missed = new Set();
  show('quiz');
  ask();
}

function ask() {
  isAnswered = false;
  el.country.textContent = queue[0];
  el.progress.textContent = `${ROUND - queue.length} of ${ROUND} known`;
  el.bar.value = ROUND - queue.length;
  el.feedback.textContent = '';
  el.check.textContent = 'Check';
  el.answer.value = '';
  el.answer.readOnly = false;
  el.answer.focus();
}

const plain = (text) => text.normalize('NFD').replace(/\p{M}/gu, '').trim().toLowerCase();

function check() {
  const country = queue[0];
  if (!el.answer.value.trim()) {
    el.feedback.textContent = 'Type a city, even if you only guess.';
    return;
  }
  const isRight = plain(el.answer.value) === plain(capitals[country]);
  queue.shift();
  if (!isRight) {
    missed.add(country);
    queue.push(country);
  }
  el.feedback.className = isRight ? 'right' : 'wrong';
  el.feedback.textContent = isRight
    ? `Right, ${capitals[country]}.`
    : `No, it is ${capitals[country]}. This one comes back.`;
  isAnswered = true;
  el.answer.readOnly = true;
  el.check.textContent = queue.length ? 'Next' : 'See the result';
}

async function finish() {
  const known = ROUND - missed.size;
  el.score.textContent = `You knew ${known} of ${ROUND} right away.`;
  el.missed.textContent = missed.size ? `Practise: ${[...missed].join(', ')}.` : 'A perfect round.';
  show('end');
  const best = (await kivostrell.storage.get('best')).value ?? 0;
  if (known > best) await kivostrell.storage.set('best', known);
}

document.querySelector('form').onsubmit = (event) => {
  event.preventDefault();
  if (!isAnswered) check();
  else if (queue.length) ask();
  else finish();
};
el.start.onclick = start;
el.again.onclick = start;

const { value: best } = await kivostrell.storage.get('best');
if (best)
  el.record.textContent = `Ten countries, drawn at random. Your best round: ${best} right away.`;
