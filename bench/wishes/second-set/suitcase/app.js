const TRIPS = { beach: 'Beach', ski: 'Skiing', work: 'Work' };
const view = document.getElementById('view');

const defaults = {
  trip: null, // { kind, nights }
  things: [
    { name: 'Passport', for: 'all' },
    { name: 'Toothbrush', for: 'all' },
    { name: 'Phone charger', for: 'all' },
    { name: 'Socks', for: 'all', nightly: true },
    { name: 'Underwear', for: 'all', nightly: true },
    { name: 'Swimwear', for: 'beach' },
    { name: 'Sunscreen', for: 'beach' },
    { name: 'Gloves', for: 'ski' },
    { name: 'Thermal shirt', for: 'ski' },
    { name: 'Laptop', for: 'work' },
    { name: 'Good shoes', for: 'work' },
  ],
};
const data = (await kivostrell.storage.get('suitcase')).value ?? defaults;

const save = () => kivostrell.storage.set('suitcase', data);
const escape = (text) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

function render() {
  if (data.trip) renderList();
  else renderStart();
}

function renderStart() {
  view.innerHTML = `
    <h1>Suitcase</h1>
    <p>Where to this time?</p>
    <form>
      <fieldset><legend>Kind of trip</legend>
        ${Object.entries(TRIPS)
          .map(
            ([key, label], i) =>
              `<label><input type="radio" name="kind" value="${key}" ${i ? '' : 'checked'}> ${label}</label>`,
          )
          .join('')}
      </fieldset>
      <fieldset><legend><label for="nights" style="all: unset">Nights</label></legend>
        <input id="nights" name="nights" type="number" min="1" max="60" value="3" required>
      </fieldset>
      <button class="main">Start packing</button>
    </form>`;
  view.querySelector('form').onsubmit = (event) => {
    event.preventDefault();
    const { kind, nights } = event.target;
    data.trip = { kind: kind.value, nights: Number(nights.value) };
    for (const thing of data.things) thing.packed = false;
    save();
    render();
  };
}

function renderList() {
  const { kind, nights } = data.trip;
  const things = data.things.filter((thing) => thing.for === 'all' || thing.for === kind);
  const missing = things.filter(({ packed }) => !packed).length;
  view.innerHTML = `
    <h1>${TRIPS[kind]}, ${nights} ${nights === 1 ? 'night' : 'nights'}</h1>
    <p role="status">${missing ? `${missing} of ${things.length} still to pack` : 'All packed. Have a good trip.'}</p>
    <ul>${things
      .map(({ name, nightly, packed }) => {
        const count = nightly ? `${nights + 1} × ` : '';
        return `<li><label><input type="checkbox" value="${escape(name)}" ${packed ? 'checked' : ''}> ${count}${escape(name)}</label>
          <button data-remove="${escape(name)}" aria-label="Never take again: ${escape(name)}">×</button></li>`;
      })
      .join('')}</ul>
    <form class="add">
      <input type="text" name="name" aria-label="Something else" placeholder="Something else" required maxlength="60" autocomplete="off">
      <select name="when" aria-label="Take it">
        <option value="all">on every trip</option>
        <option value="${kind}">only for: ${TRIPS[kind]}</option>
      </select>
      <button>Add</button>
    </form>
    <button class="main" id="new">New trip</button>`;

  view.querySelector('.add').onsubmit = (event) => {
    event.preventDefault();
    const name = event.target.name.value.trim();
    if (
      !data.things.some(
        (thing) => thing.name === name && (thing.for === 'all' || thing.for === kind),
      )
    )
      data.things.push({ name, for: event.target.when.value });
    save();
    render();
    view.querySelector('.add input').focus();
  };
  view.querySelector('#new').onclick = () => {
    data.trip = null;
    save();
    render();
  };
}

view.addEventListener('change', ({ target }) => {
  if (target.type !== 'checkbox') return;
  for (const thing of data.things) {
    if (thing.name === target.value) thing.packed = target.checked;
  }
  save();
  render();
});

view.addEventListener('click', ({ target }) => {
  const name = target.dataset.remove;
  if (!name || !confirm(`Take "${name}" off the list for good?`)) return;
  data.things = data.things.filter((thing) => thing.name !== name);
  save();
  render();
});

render();
