import { $, ask, attempt } from './helpers.js';

async function refresh() {
  const { rows } = await ask(kivostrell.db.query('SELECT * FROM bills ORDER BY id DESC'));
  $('sum').textContent = rows.reduce((sum, bill) => sum + bill.amount, 0).toFixed(2);
  $('rows').innerHTML = '';
  for (const bill of rows) {
    const row = $('rows').insertRow();
    for (const text of [bill.kind, bill.note, `${bill.amount.toFixed(2)} 元`]) {
      row.insertCell().textContent = text;
    }
    const remove = document.createElement('button');
    remove.textContent = '删除';
    remove.onclick = () =>
      attempt('删除失败，', async () => {
        await ask(kivostrell.db.exec('DELETE FROM bills WHERE id = ?', [bill.id]));
        await refresh();
      });
    row.insertCell().append(remove);
  }
}

$('entry').addEventListener('submit', (event) => {
  event.preventDefault();
  attempt('保存失败，', async () => {
    const values = [$('amount').valueAsNumber, $('kind').value, $('note').value.trim()];
    await ask(
      kivostrell.db.exec('INSERT INTO bills (amount, kind, note) VALUES (?, ?, ?)', values),
    );
    $('entry').reset();
    await refresh();
  });
});

$('clear').addEventListener('click', () =>
  attempt('清空失败，', async () => {
    await ask(kivostrell.db.exec('DELETE FROM bills'));
    await refresh();
  }),
);

await attempt('读取失败，', async () => {
  await ask(
    kivostrell.db.exec(
      'CREATE TABLE IF NOT EXISTS bills (id INTEGER PRIMARY KEY, amount REAL, kind TEXT, note TEXT)',
    ),
  );
  await refresh();
});
