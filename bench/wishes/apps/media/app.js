import { $, ask, attempt } from './helpers.js';

let media = [];

function render() {
  $('list').replaceChildren(
    ...media.map(({ title, stars }) => {
      const row = document.createElement('tr');
      row.append(document.createElement('td'), document.createElement('td'));
      row.children[0].textContent = title;
      row.children[1].textContent = stars;
      return row;
    }),
  );
}

$('entry').onsubmit = (event) => {
  event.preventDefault();
  attempt('The entry was not saved.', async () => {
    const next = [...media, { title: $('title').value, stars: Number($('stars').value) }];
    await ask(kivostrell.fs.appWrite('media.json', JSON.stringify(next)));
    media = next;
    $('entry').reset();
    render();
  });
};

$('export').onclick = () =>
  attempt('The file was not written.', async () => {
    const quote = (text) => `"${String(text).replaceAll('"', '""')}"`;
    const lines = [['title', 'stars'], ...media.map(({ title, stars }) => [title, stars])];
    const csv = lines.map((cells) => cells.map(quote).join(',')).join('\r\n');
    const link = document.createElement('a');
    link.href = URL.createObjectURL(new Blob([csv], { type: 'text/csv' }));
    link.download = 'media.csv';
    link.click();
    $('status').textContent = 'media.csv is in your Downloads folder.';
  });

await attempt('Your list could not be read.', async () => {
  const reply = await kivostrell.fs.appRead('media.json');
  if (!reply?.__error) media = JSON.parse(reply.content);
  render();
});
