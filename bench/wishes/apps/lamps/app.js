import { $, ask, attempt } from './helpers.js';

const hub = 'HUB_ADDRESS';

async function show(path, options) {
  const { ok, status, body } = await ask(kivostrell.http.fetch(hub + path, options));
  if (!ok) throw new Error(`It answered ${status}.`);
  $('lamps').replaceChildren(...body.map(toButton));
}

function toButton({ name, isOn }) {
  const button = document.createElement('button');
  button.textContent = `${name}: ${isOn ? 'on' : 'off'}`;
  const change = { method: 'PUT', body: { name, isOn: !isOn } };
  button.onclick = () => attempt('The lamp was not switched.', () => show('/lamps', change));
  return button;
}

const refresh = () => attempt('The hub did not answer.', () => show('/lamps'));
$('refresh').onclick = refresh;
await refresh();
