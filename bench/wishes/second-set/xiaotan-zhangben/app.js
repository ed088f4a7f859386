const $ = (selector) => document.querySelector(selector);
const yuan = (value) => `¥${value.toFixed(2)}`;
const today = () => new Date().toLocaleDateString('sv');

async function run(sql, params = []) {
  const isQuery = sql.startsWith('SELECT');
  const reply = await (isQuery
    ? kivostrell.db.query(sql, params)
    : kivostrell.db.exec(sql, params));
  if (reply.__error) {
    $('#sold').textContent = `没有保存成功：${reply.message}`;
    throw new Error(reply.message);
  }
  return reply.rows;
}

await run(
  'CREATE TABLE IF NOT EXISTS goods (id INTEGER PRIMARY KEY, title TEXT UNIQUE, price REAL, stock INTEGER, cost REAL)',
);
await run(
  'CREATE TABLE IF NOT EXISTS sales (id INTEGER PRIMARY KEY, good INTEGER, title TEXT, day TEXT, paid REAL, cost REAL)',
);

let goods = [];
let selling = null;

async function refresh() {
  goods = await run('SELECT * FROM goods ORDER BY title');
  const sales = await run('SELECT * FROM sales WHERE day = ? ORDER BY id DESC', [today()]);
  const profit = sales.reduce((sum, { paid, cost }) => sum + paid - cost, 0);
  $('#profit').textContent = yuan(profit);
  $('#sold').textContent =
    `卖出 ${sales.length} 件，收了 ${yuan(sales.reduce((sum, { paid }) => sum + paid, 0))}`;
  $('#goods').replaceChildren(...goods.map(card));
  $('#titles').replaceChildren(...goods.map(({ title }) => new Option(title)));
  $('#sales').replaceChildren(...sales.map(saleLine));
  if (!goods.length) $('#goods').textContent = '还没有商品，先记一次进货。';
}

function card(good) {
  const article = document.createElement('article');
  article.classList.toggle('none', good.stock === 0);
  article.innerHTML = `<div><b></b><small>还剩 ${good.stock} 件，标价 ${yuan(good.price)}，平均成本 ${yuan(good.cost)}</small></div>
    <button>便宜卖</button><button class="main">卖出一件</button>`;
  article.querySelector('b').textContent = good.title;
  const [cheap, sell] = article.querySelectorAll('button');
  cheap.disabled = sell.disabled = good.stock === 0;
  cheap.ariaLabel = `便宜卖：${good.title}`;
  sell.ariaLabel = `卖出一件：${good.title}`;
  sell.onclick = () => record(good, good.price);
  cheap.onclick = () => {
    selling = good;
    $('#selling-title').textContent = good.title;
    $('#selling form').paid.value = good.price;
    $('#selling').showModal();
  };
  return article;
}

function saleLine({ id, good, title, paid }) {
  const li = document.createElement('li');
  li.innerHTML = `<span></span>${yuan(paid)}<button>撤销</button>`;
  li.querySelector('span').textContent = title;
  li.querySelector('button').ariaLabel = `撤销卖出：${title}`;
  li.querySelector('button').onclick = async () => {
    await run('DELETE FROM sales WHERE id = ?', [id]);
    await run('UPDATE goods SET stock = stock + 1 WHERE id = ?', [good]);
    refresh();
  };
  return li;
}

async function record({ id, title, cost }, paid) {
  await run('UPDATE goods SET stock = stock - 1 WHERE id = ?', [id]);
  const values = [id, title, today(), paid, cost];
  await run('INSERT INTO sales (good, title, day, paid, cost) VALUES (?, ?, ?, ?, ?)', values);
  refresh();
}

$('#buy').onclick = () => {
  $('#buying form').reset();
  $('#buying').showModal();
};
for (const button of document.querySelectorAll('[data-close]')) {
  button.onclick = () => button.closest('dialog').close();
}

$('#buying form').onsubmit = async (event) => {
  event.preventDefault();
  const entered = Object.fromEntries(new FormData(event.target));
  const title = entered.title.trim();
  const [count, cost, price] = [entered.count, entered.cost, entered.price].map(Number);
  const old = goods.find((good) => good.title === title);
  if (old) {
    const average = (old.stock * old.cost + count * cost) / (old.stock + count);
    const values = [old.stock + count, average, price, old.id];
    await run('UPDATE goods SET stock = ?, cost = ?, price = ? WHERE id = ?', values);
  } else {
    await run('INSERT INTO goods (title, price, stock, cost) VALUES (?, ?, ?, ?)', [
      title,
      price,
      count,
      cost,
    ]);
  }
  $('#buying').close();
  refresh();
};

$('#selling form').onsubmit = (event) => {
  event.preventDefault();
  $('#selling').close();
  record(selling, Number(event.target.paid.value));
};

refresh();
