import { $, ask, attempt } from './helpers.js';

$('text').oninput = () =>
  attempt('The draft was not kept.', () => ask(kivostrell.storage.set('draft', $('text').value)));

$('save').onclick = () => {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([$('text').value], { type: 'text/plain' }));
  link.download = 'letter.txt';
  link.click();
  $('status').textContent = 'The letter is in your Downloads folder.';
};

$('copy').onclick = () =>
  attempt('The letter was not copied.', async () => {
    await ask(kivostrell.clipboard.write($('text').value));
    $('status').textContent = 'Copied.';
  });

await attempt('The draft could not be read.', async () => {
  $('text').value = (await ask(kivostrell.storage.get('draft'))).value ?? '';
});
