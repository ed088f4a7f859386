const byId = (id) => document.getElementById(id);
const sum = (balls) => balls.reduce((a, b) => a + b, 0);
let game = null; // { players: [{ name, frames: [[7, 2], [10]] }], history: [playerIndex] }

function isComplete(frame, index) {
  if (index < 9) return frame[0] === 10 || frame.length === 2;
  return frame.length === 3 || (frame.length === 2 && sum(frame) < 10);
}

function totals(frames) {
  const result = [];
  let total = 0;
  for (const [i, frame] of frames.entries()) {
    if (!isComplete(frame, i)) break;
    total += sum(frame);
    if (i < 9 && sum(frame) === 10) {
      const extra = frame.length === 1 ? 2 : 1;
      const following = frames
        .slice(i + 1)
        .flat()
        .slice(0, extra);
      if (following.length < extra) break; // not known yet
      total += sum(following);
    }
    result.push(total);
  }
  return result;
}

function currentPlayer() {
  const done = game.players.map(({ frames }) => frames.filter(isComplete).length);
  const least = Math.min(...done);
  return least === 10 ? -1 : done.indexOf(least);
}

function standing(frame, index) {
  if (!frame || isComplete(frame, index)) return 10;
  const rest = 10 - (sum(frame) % 10);
  return rest === 0 ? 10 : rest;
}

function marks(frame) {
  let before = 0;
  return frame
    .map((pins) => {
      if (before === 0 && pins === 10) return 'X';
      const isSpare = before + pins === 10 && before > 0;
      before = isSpare ? 0 : before + pins;
      return isSpare ? '/' : pins || '–';
    })
    .join(' ');
}

function draw() {
  byId('start').hidden = game !== null;
  byId('game').hidden = game === null;
  if (!game) return;
  const turn = currentPlayer();
  const best = game.players.map(({ frames }) => totals(frames).at(-1) ?? 0);
  if (turn === -1) {
    const top = Math.max(...best);
    const winners = game.players.filter((_, i) => best[i] === top).map(({ name }) => name);
    byId('turn').textContent = `${winners.join(' and ')} won with ${top}`;
  } else {
    const { name, frames } = game.players[turn];
    const number =
      frames.length && !isComplete(frames.at(-1), frames.length - 1)
        ? frames.length
        : frames.length + 1;
    byId('turn').textContent = `${name}, frame ${number}`;
  }
  const frames = game.players[turn]?.frames ?? [];
  const up = turn === -1 ? -1 : standing(frames.at(-1), frames.length - 1);
  byId('pins').replaceChildren(
    ...Array.from({ length: 11 }, (_, pins) => {
      const button = document.createElement('button');
      button.textContent = pins;
      button.disabled = pins > up;
      button.onclick = () => bowl(turn, pins);
      return button;
    }),
  );
  byId('sheets').replaceChildren(...game.players.map((player, i) => drawSheet(player, i === turn)));
  byId('undo').disabled = game.history.length === 0;
}

function drawSheet({ name, frames }, isNow) {
  const sheet = document.createElement('section');
  sheet.className = isNow ? 'sheet now' : 'sheet';
  const title = document.createElement('h3');
  title.textContent = name;
  const line = document.createElement('ol');
  line.className = 'frames';
  const sums = totals(frames);
  for (let i = 0; i < 10; i++) {
    const cell = document.createElement('li');
    cell.setAttribute('aria-label', `${name}, frame ${i + 1}`);
    cell.innerHTML = `<span class="balls">${frames[i] ? marks(frames[i]) : ''}</span><b>${sums[i] ?? ''}</b>`;
    line.append(cell);
  }
  sheet.append(title, line);
  return sheet;
}

async function save() {
  draw();
  await kivostrell.storage.set('game', game);
}

function bowl(turn, pins) {
  const { frames } = game.players[turn];
  if (frames.length === 0 || isComplete(frames.at(-1), frames.length - 1)) frames.push([]);
  frames.at(-1).push(pins);
  game.history.push(turn);
  save();
}

byId('undo').onclick = () => {
  const { frames } = game.players[game.history.pop()];
  frames.at(-1).pop();
  if (frames.at(-1).length === 0) frames.pop();
  save();
};

byId('again').onclick = () => {
  game = null;
  save();
};

byId('start').onsubmit = (event) => {
  event.preventDefault();
  const names = [...event.target.querySelectorAll('input')].map((field) => field.value.trim());
  const players = names.filter(Boolean).map((name) => ({ name, frames: [] }));
  byId('hint').textContent = players.length ? '' : 'Write at least one name.';
  if (!players.length) return;
  game = { players, history: [] };
  save();
};

game = (await kivostrell.storage.get('game')).value;
draw();
