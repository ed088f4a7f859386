const byId = (id) => document.getElementById(id);
const status = byId('status');

const done = (request) =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

const opening = indexedDB.open('shopping', 1);
opening.onupgradeneeded = () => {
  opening.result.createObjectStore('items', { keyPath: 'id', autoIncrement: true });
};
const database = await done(opening);
const store = (mode = 'readonly') => database.transaction('items', mode).objectStore('items');

async function guard(work) {
  try {
    status.textContent = '';
    await work();
    await render();
  } catch (error) {
    console.warn(error);
    status.textContent = `没有保存：${error.message}`;
  }
}

async function render() {
  const items = await done(store().getAll());
  byId('items').replaceChildren(
    ...items.map((item) => {
      const row = document.createElement('li');
      const box = document.createElement('input');
      box.type = 'checkbox';
      box.checked = item.bought;
      box.ariaLabel = item.name;
      box.onchange = () =>
        guard(() => done(store('readwrite').put({ ...item, bought: box.checked })));
      row.append(box, ` ${item.name} × ${item.count}`);
      return row;
    }),
  );
}

byId('form').onsubmit = (event) => {
  event.preventDefault();
  const name = byId('item').value.trim();
  const count = byId('count').valueAsNumber;
  if (!name) return;
  guard(() => done(store('readwrite').add({ name, count, bought: false })));
  byId('form').reset();
};

byId('tidy').onclick = () =>
  guard(async () => {
    const items = await done(store().getAll());
    for (const { id, bought } of items) if (bought) await done(store('readwrite').delete(id));
  });

await render();
