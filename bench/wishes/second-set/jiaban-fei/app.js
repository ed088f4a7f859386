const form = document.querySelector('form');
const salary = document.getElementById('salary');
const months = document.getElementById('months');
const KINDS = { 1.5: '平时', 2: '周末', 3: '节假日' };
const yuan = (value) =>
  `¥${value.toLocaleString('zh-CN', { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`;

const saved = (await kivostrell.storage.get('overtime')).value;
let entries = saved?.entries ?? []; // { day, hours, rate }
if (saved) salary.value = saved.salary;

const hourly = () => Number(salary.value) / 21.75 / 8;
const pay = ({ hours, rate }) => hours * rate * hourly();

function usualRate(day) {
  const weekday = new Date(`${day}T12:00`).getDay();
  return weekday === 0 || weekday === 6 ? '2' : '1.5';
}

function save() {
  kivostrell.storage.set('overtime', { entries, salary: Number(salary.value) });
  render();
}

function render() {
  document.getElementById('hourly').textContent = `时薪 ${yuan(hourly())}`;
  const sorted = entries.toSorted((a, b) => b.day.localeCompare(a.day));
  const byMonth = Map.groupBy(sorted, ({ day }) => day.slice(0, 7));
  months.replaceChildren();
  if (!entries.length) months.textContent = '还没有加班，挺好。';
  for (const [month, list] of byMonth) {
    const total = list.reduce((sum, entry) => sum + pay(entry), 0);
    const hours = list.reduce((sum, entry) => sum + entry.hours, 0);
    const title = document.createElement('h2');
    title.innerHTML = `${month.slice(0, 4)}年${Number(month.slice(5))}月，${hours} 小时<b>${yuan(total)}</b>`;
    const ul = document.createElement('ul');
    ul.append(...list.map(line));
    months.append(title, ul);
  }
}

function line(entry) {
  const li = document.createElement('li');
  const date = new Date(`${entry.day}T12:00`).toLocaleDateString('zh-CN', {
    month: 'long',
    day: 'numeric',
    weekday: 'short',
  });
  li.innerHTML = `<span>${date}，${entry.hours} 小时</span><select></select><b>${yuan(pay(entry))}</b><button>删除</button>`;
  const kind = li.querySelector('select');
  kind.ariaLabel = `${date}算作`;
  kind.append(...['1.5', '2', '3'].map((rate) => new Option(`${KINDS[rate]} ${rate} 倍`, rate)));
  kind.value = entry.rate;
  kind.onchange = () => {
    entry.rate = Number(kind.value);
    save();
  };
  li.querySelector('button').ariaLabel = `删除${date}`;
  li.querySelector('button').onclick = () => {
    entries = entries.filter((one) => one !== entry);
    save();
  };
  return li;
}

form.day.onchange = () => {
  form.kind.value = usualRate(form.day.value);
};
form.onsubmit = (event) => {
  event.preventDefault();
  entries.push({
    day: form.day.value,
    hours: Number(form.hours.value),
    rate: Number(form.kind.value),
  });
  form.hours.value = '';
  save();
};
salary.oninput = save;

form.day.value = new Date().toLocaleDateString('sv');
form.kind.value = usualRate(form.day.value);
render();
