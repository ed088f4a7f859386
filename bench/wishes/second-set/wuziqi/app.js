const SIZE = 15;
const NAMES = { black: '黑棋', white: '白棋' };
const byId = (id) => document.getElementById(id);

const saved = (await kivostrell.storage.get('gomoku')).value;
const wins = saved?.wins ?? { black: 0, white: 0 };
let moves = saved?.moves ?? []; // 按顺序记下的位置，第一步是黑棋

const colorOf = (step) => (step % 2 === 0 ? 'black' : 'white');

function stoneAt(row, column) {
  if (row < 0 || column < 0 || row >= SIZE || column >= SIZE) return null;
  const step = moves.indexOf(row * SIZE + column);
  return step === -1 ? null : colorOf(step);
}

function hasWon(position) {
  const row = Math.floor(position / SIZE);
  const column = position % SIZE;
  const color = stoneAt(row, column);
  const directions = [
    [0, 1],
    [1, 0],
    [1, 1],
    [1, -1],
  ];
  return directions.some(([down, right]) => {
    let length = 1;
    for (const way of [1, -1]) {
      let step = way;
      while (stoneAt(row + down * step, column + right * step) === color) {
        length++;
        step += way;
      }
    }
    return length >= 5;
  });
}

const isOver = () => moves.length > 0 && hasWon(moves.at(-1));

function draw() {
  const next = colorOf(moves.length);
  if (isOver()) byId('turn').textContent = `${NAMES[colorOf(moves.length - 1)]}赢了！`;
  else if (moves.length === SIZE * SIZE) byId('turn').textContent = '棋盘满了，平局';
  else byId('turn').textContent = `轮到${NAMES[next]}`;
  byId('score').textContent = `黑棋赢 ${wins.black} 盘，白棋赢 ${wins.white} 盘`;
  byId('undo').disabled = moves.length === 0;
  cells.forEach((cell, position) => {
    const step = moves.indexOf(position);
    cell.className = step === -1 ? '' : colorOf(step);
    cell.classList.toggle('last', step !== -1 && step === moves.length - 1);
    const place = `第${Math.floor(position / SIZE) + 1}行第${(position % SIZE) + 1}列`;
    cell.ariaLabel = step === -1 ? place : `${place}，${NAMES[colorOf(step)]}`;
  });
}

function save() {
  draw();
  kivostrell.storage.set('gomoku', { wins, moves });
}

function play(position) {
  if (moves.includes(position) || isOver()) return;
  moves.push(position);
  if (isOver()) wins[colorOf(moves.length - 1)]++;
  save();
}

const cells = Array.from({ length: SIZE * SIZE }, (_, position) => {
  const cell = document.createElement('button');
  cell.onclick = () => play(position);
  return cell;
});
byId('board').append(...cells);

byId('undo').onclick = () => {
  if (isOver()) wins[colorOf(moves.length - 1)]--;
  moves.pop();
  save();
};
byId('again').onclick = () => {
  moves = [];
  save();
};

draw();
