const $ = (selector) => document.querySelector(selector);
const form = $('form');
const jin = (kilos) => Math.round(kilos * 20) / 10; // 一公斤是两斤

await kivostrell.db.exec('CREATE TABLE IF NOT EXISTS weights (day TEXT PRIMARY KEY, kilos REAL)');

async function show() {
  const { rows } = await kivostrell.db.query('SELECT day, kilos FROM weights ORDER BY day');
  const days = rows.map(({ day, kilos }) => ({ day, weight: jin(kilos) }));
  const goal = Number($('#goal').value);
  $('#chart').toggleAttribute('hidden', days.length < 2);
  $('ul').replaceChildren(...days.toReversed().map(line));
  if (!days.length) {
    $('#now').textContent = '还没有记录';
    $('#news').textContent = '称一下，把秤上的公斤数写在下面。';
    return;
  }
  const now = days.at(-1).weight;
  const lost = Math.round((days[0].weight - now) * 10) / 10;
  const left = Math.round((now - goal) * 10) / 10;
  $('#now').textContent = `${now} 斤`;
  const change =
    lost > 0 ? `比刚开始轻了 ${lost} 斤` : lost < 0 ? `比刚开始重了 ${-lost} 斤` : '和刚开始一样';
  $('#news').textContent = `${change}，${left > 0 ? `离目标还差 ${left} 斤` : '已经达到目标了'}。`;
  if (days.length > 1) draw(days, goal);
}

function draw(days, goal) {
  const time = (day) => new Date(day).getTime();
  const first = time(days[0].day);
  const span = time(days.at(-1).day) - first;
  const weights = [...days.map(({ weight }) => weight), goal];
  const low = Math.min(...weights) - 1;
  const high = Math.max(...weights) + 1;
  const x = (day) => 20 + ((time(day) - first) / span) * 530;
  const y = (weight) => 200 - ((weight - low) / (high - low)) * 180;
  const points = days.map(({ day, weight }) => [x(day), y(weight)]);
  $('#chart').innerHTML = `
    <line x1="0" x2="600" y1="${y(goal)}" y2="${y(goal)}" /><text x="8" y="${y(goal) - 6}">目标 ${goal}</text>
    <polyline points="${points.join(' ')}" />
    ${points.map(([cx, cy]) => `<circle cx="${cx}" cy="${cy}" r="4" />`).join('')}`;
  $('#chart').setAttribute(
    'aria-label',
    `体重：${days.map(({ day, weight }) => `${day} ${weight} 斤`).join('，')}`,
  );
}

function line({ day, weight }) {
  const li = document.createElement('li');
  li.innerHTML = `<span>${day}</span><b>${weight} 斤</b><button aria-label="删除 ${day}">删除</button>`;
  li.querySelector('button').onclick = async () => {
    if (!confirm(`删除 ${day} 的记录吗？`)) return;
    await kivostrell.db.exec('DELETE FROM weights WHERE day = ?', [day]);
    show();
  };
  return li;
}

form.onsubmit = async (event) => {
  event.preventDefault();
  const values = [form.day.value, Number(form.kilos.value)];
  const reply = await kivostrell.db.exec(
    'INSERT OR REPLACE INTO weights (day, kilos) VALUES (?, ?)',
    values,
  );
  if (reply.__error) $('#news').textContent = `没有保存成功：${reply.message}`;
  else {
    form.kilos.value = '';
    show();
  }
};

$('#goal').oninput = async () => {
  if (!Number($('#goal').value)) return;
  await kivostrell.storage.set('goal', Number($('#goal').value));
  show();
};

form.day.value = form.day.max = new Date().toLocaleDateString('sv');
$('#goal').value = (await kivostrell.storage.get('goal')).value ?? 120;
show();
