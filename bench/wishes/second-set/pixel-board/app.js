const SIZE = 12;
const COLORS = {
  black: '#1f1f1f',
  red: '#dc2626',
  orange: '#f97316',
  yellow: '#facc15',
  green: '#16a34a',
  blue: '#2563eb',
  purple: '#9333ea',
  pink: '#f472b6',
  eraser: '#ffffff',
};
const $ = (id) => document.getElementById(id);
const blank = () => Array(SIZE * SIZE).fill('eraser');

let pixels = blank();
let color = 'black';
let usesBucket = false;
let past = [];
let pictures = (await kivostrell.storage.get('pictures')).value ?? [];

const cells = pixels.map((_, index) => {
  const cell = document.createElement('button');
  cell.onclick = () => draw(index);
  $('board').append(cell);
  return cell;
});

function paint() {
  pixels.forEach((name, index) => {
    const place = `Row ${Math.floor(index / SIZE) + 1}, column ${(index % SIZE) + 1}`;
    cells[index].style.background = COLORS[name];
    cells[index].setAttribute('aria-label', `${place}: ${name === 'eraser' ? 'empty' : name}`);
  });
  $('undo').disabled = past.length === 0;
}

function neighbours(index) {
  const column = index % SIZE;
  const around = [index - SIZE, index + SIZE];
  if (column > 0) around.push(index - 1);
  if (column < SIZE - 1) around.push(index + 1);
  return around.filter((one) => one >= 0 && one < pixels.length);
}

function fill(start) {
  const old = pixels[start];
  const waiting = [start];
  while (waiting.length) {
    const index = waiting.pop();
    if (pixels[index] !== old) continue;
    pixels[index] = color;
    waiting.push(...neighbours(index));
  }
}

function draw(index) {
  if (pixels[index] === color) return;
  past.push([...pixels]);
  if (usesBucket) fill(index);
  else pixels[index] = color;
  paint();
}

function drawPalette() {
  $('colors').replaceChildren(
    ...Object.entries(COLORS).map(([name, value]) => {
      const button = document.createElement('button');
      button.role = 'radio';
      button.ariaLabel = name;
      button.ariaChecked = String(name === color);
      button.style.background = value;
      if (name === 'eraser') button.textContent = 'Eraser';
      button.onclick = () => {
        color = name;
        drawPalette();
      };
      return button;
    }),
  );
}

function drawGallery() {
  $('none').hidden = pictures.length > 0;
  $('gallery').replaceChildren(
    ...pictures.map((picture) => {
      const button = document.createElement('button');
      button.ariaLabel = `Open ${picture.name}`;
      const canvas = document.createElement('canvas');
      canvas.width = canvas.height = SIZE;
      const context = canvas.getContext('2d');
      picture.pixels.forEach((name, index) => {
        context.fillStyle = COLORS[name];
        context.fillRect(index % SIZE, Math.floor(index / SIZE), 1, 1);
      });
      button.append(canvas, picture.name);
      button.onclick = () => {
        pixels = [...picture.pixels];
        past = [];
        $('name').value = picture.name;
        paint();
      };
      return button;
    }),
  );
}

$('bucket').onclick = () => {
  usesBucket = !usesBucket;
  $('bucket').ariaPressed = String(usesBucket);
};
$('undo').onclick = () => {
  pixels = past.pop();
  paint();
};
$('fresh').onclick = () => {
  past.push(pixels);
  pixels = blank();
  $('name').value = '';
  paint();
};
$('save').onsubmit = async (event) => {
  event.preventDefault();
  const name = $('name').value.trim();
  const picture = { name, pixels: [...pixels] };
  pictures = [picture, ...pictures.filter((one) => one.name !== name)];
  drawGallery();
  await kivostrell.storage.set('pictures', pictures);
};

drawPalette();
drawGallery();
paint();
