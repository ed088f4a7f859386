const recipe = document.getElementById('recipe');
const from = document.getElementById('from');
const to = document.getElementById('to');
const result = document.getElementById('result');

const SIGNS = { '½': '1/2', '¼': '1/4', '¾': '3/4', '⅓': '1/3', '⅔': '2/3', '⅛': '1/8' };
const AMOUNT = String.raw`\d+ +\d+/\d+|\d+/\d+|\d+(?:[.,]\d+)?`;
const START = new RegExp(String.raw`^(\s*(?:[-*•] *)?)(${AMOUNT})(?:( *[-–] *)(${AMOUNT}))?`);

// "1 1/2", "3/4", "2" or "2.5"
function parse(text) {
  return text
    .split(/ +/)
    .map((part) => {
      const [top, bottom = 1] = part.replace(',', '.').split('/').map(Number);
      return top / bottom;
    })
    .reduce((sum, part) => sum + part, 0);
}

function write(value) {
  if (value >= 20) return String(Math.round(value));
  const whole = Math.floor(value + 0.01);
  const rest = value - whole;
  if (rest < 0.02) return String(whole);
  for (const bottom of [2, 3, 4, 6, 8]) {
    const top = Math.round(rest * bottom);
    if (top > 0 && top < bottom && Math.abs(rest - top / bottom) < 0.02) {
      return whole ? `${whole} ${top}/${bottom}` : `${top}/${bottom}`;
    }
  }
  return String(Math.round(value * 10) / 10);
}

function scaleLine(line, factor) {
  const plain = line.replace(/(\d?)([½¼¾⅓⅔⅛])/g, (_, digit, sign) =>
    digit ? `${digit} ${SIGNS[sign]}` : SIGNS[sign],
  );
  const match = plain.match(START);
  if (!match) return [document.createTextNode(line)];
  const [all, before, first, dash, second] = match;
  const amount = document.createElement('b');
  amount.textContent = write(parse(first) * factor);
  if (second) amount.textContent += dash + write(parse(second) * factor);
  return [before, amount, plain.slice(all.length)];
}

function update() {
  const factor = Number(to.value) / Number(from.value);
  const isUsable = Number.isFinite(factor) && factor > 0;
  const lines = recipe.value.trimEnd().split('\n');
  result.replaceChildren(
    ...(isUsable ? lines.flatMap((line, i) => [i ? '\n' : '', ...scaleLine(line, factor)]) : []),
  );
  kivostrell.storage.set('last', { recipe: recipe.value, from: from.value, to: to.value });
}

const { value: last } = await kivostrell.storage.get('last');
if (last) {
  recipe.value = last.recipe;
  from.value = last.from;
  to.value = last.to;
}
for (const field of [recipe, from, to]) field.oninput = update;
update();
