const $ = (selector) => document.querySelector(selector);
const dialog = $('dialog');
const form = $('dialog form');

let events = (await kivostrell.storage.get('events')).value ?? [];

const startOfDay = (date) => new Date(date.getFullYear(), date.getMonth(), date.getDate());
const dayDifference = (a, b) => Math.round((a - b) / 86400000);

function nextDate({ date, yearly }) {
  const [year, month, day] = date.split('-').map(Number);
  const today = startOfDay(new Date());
  const first = new Date(year, month - 1, day);
  if (!yearly || first >= today) return first;
  const thisYear = new Date(today.getFullYear(), month - 1, day);
  return thisYear < today ? new Date(today.getFullYear() + 1, month - 1, day) : thisYear;
}

function words(days) {
  if (days === 0) return 'Today';
  if (days === 1) return 'Tomorrow';
  if (days === -1) return 'Yesterday';
  return days > 0 ? `${days} days` : `${-days} days ago`;
}

function card({ event, date, days }) {
  const element = document.createElement('article');
  const title = document.createElement('span');
  title.textContent = event.name;
  const count = document.createElement('strong');
  count.textContent = words(days);
  const when = document.createElement('small');
  when.textContent = date.toLocaleDateString('en-US', {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    year: 'numeric',
  });
  const remove = document.createElement('button');
  remove.textContent = 'Remove';
  remove.setAttribute('aria-label', `Remove ${event.name}`);
  remove.onclick = () => {
    if (confirm(`Remove "${event.name}"?`)) update(events.filter((one) => one !== event));
  };
  element.append(title, count, when, remove);
  return element;
}

function draw() {
  const today = startOfDay(new Date());
  const all = events.map((event) => {
    const date = nextDate(event);
    return { event, date, days: dayDifference(date, today) };
  });
  const coming = all.filter(({ days }) => days >= 0).sort((a, b) => a.days - b.days);
  const over = all.filter(({ days }) => days < 0).sort((a, b) => b.days - a.days);
  $('#coming').replaceChildren(...coming.map(card));
  $('#over').replaceChildren(...over.map(card));
  $('#over-title').hidden = over.length === 0;
  $('#empty').hidden = events.length > 0;
}

function update(list) {
  events = list;
  kivostrell.storage.set('events', events);
  draw();
}

$('#add').onclick = () => {
  form.reset();
  dialog.showModal();
};
$('#cancel').onclick = () => dialog.close();
form.onsubmit = (event) => {
  event.preventDefault();
  const { name, date, yearly } = form.elements;
  update([...events, { name: name.value.trim(), date: date.value, yearly: yearly.checked }]);
  dialog.close();
};

draw();
// A new day begins while the app is open, too.
setInterval(draw, 60000);
