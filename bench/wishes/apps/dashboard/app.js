import { $, ask, attempt } from './helpers.js';

const draw = (id, type) =>
  new Chart($(id), {
    type,
    data: { labels: [], datasets: [{ data: [], backgroundColor: '#0f766e' }] },
    options: { maintainAspectRatio: false, plugins: { legend: { display: false } } },
  });
const charts = { category: draw('bars', 'bar'), day: draw('days', 'line') };

async function refresh() {
  for (const [column, chart] of Object.entries(charts)) {
    const sql = `SELECT ${column} AS label, SUM(amount) AS total FROM costs GROUP BY 1`;
    const { rows } = await ask(kivostrell.db.query(sql));
    chart.data.labels = rows.map(({ label }) => label);
    chart.data.datasets[0].data = rows.map(({ total }) => total);
    chart.update();
    $('total').value = rows.reduce((sum, { total }) => sum + total, 0);
  }
}

$('entry').onsubmit = (event) => {
  event.preventDefault();
  attempt('无法保存：', async () => {
    const values = [$('category').value.trim(), $('amount').valueAsNumber];
    if (!values.every(Boolean)) {
      $('status').textContent = '无法保存：请填写类别和金额。';
      return;
    }
    await ask(kivostrell.db.exec("INSERT INTO costs VALUES (?, ?, date('now'))", values));
    $('entry').reset();
    await refresh();
  });
};

await attempt('读取失败：', async () => {
  await ask(
    kivostrell.db.exec('CREATE TABLE IF NOT EXISTS costs (category TEXT, amount REAL, day TEXT)'),
  );
  await refresh();
});
