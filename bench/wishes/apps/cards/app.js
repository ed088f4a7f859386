import { $, ask, attempt } from './helpers.js';

let cards = [];
let current = 0;

function show(id) {
  for (const section of document.querySelectorAll('section')) section.hidden = section.id !== id;
  $('count').textContent = cards.length;
}

function listCards() {
  $('cards').replaceChildren(
    ...cards.map(({ front, back }) => {
      const item = document.createElement('li');
      item.textContent = `${front}: ${back}`;
      return item;
    }),
  );
}

function ask1() {
  const card = cards[current % cards.length];
  $('question').textContent = card ? card.front : 'Add a card first, under "My cards".';
  $('answer').textContent = card ? card.back : '';
  $('answer').hidden = true;
}

$('learn').onclick = () => {
  current = 0;
  ask1();
  show('practice');
};
$('manage').onclick = () => show('deck');
for (const button of document.querySelectorAll('.home')) button.onclick = () => show('home');
$('turn').onclick = () => ($('answer').hidden = false);
$('next').onclick = () => {
  current++;
  ask1();
};

$('card').onsubmit = (event) => {
  event.preventDefault();
  attempt('The card was not saved.', async () => {
    const added = [...cards, { front: $('front').value, back: $('back').value }];
    await ask(kivostrell.storage.set('cards', added));
    cards = added;
    listCards();
    $('card').reset();
    $('front').focus();
  });
};

await attempt('The cards could not be read.', async () => {
  cards = (await ask(kivostrell.storage.get('cards'))).value ?? [];
  listCards();
  show('home');
});
