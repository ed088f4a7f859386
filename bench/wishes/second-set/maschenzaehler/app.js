const $ = (id) => document.getElementById(id);
const nav = document.querySelector('nav');
const form = document.querySelector('form');

const { value } = await kivostrell.storage.get('stricken');
const daten = value ?? { projekte: [], offen: 0 };

function speichern() {
  zeigen();
  return kivostrell.storage.set('stricken', daten);
}

function zeigen() {
  nav.replaceChildren(
    ...daten.projekte.map(({ name }, nummer) => {
      const knopf = document.createElement('button');
      knopf.textContent = name;
      if (nummer === daten.offen) knopf.setAttribute('aria-current', 'true');
      knopf.onclick = () => {
        daten.offen = nummer;
        speichern();
      };
      return knopf;
    }),
  );
  const projekt = daten.projekte[daten.offen];
  $('zaehler').hidden = !projekt;
  if (!projekt) return;
  const { reihen, rapport } = projekt;
  $('reihe').textContent = reihen;
  // Gezählt werden fertige Reihen: Nach der achten beginnt das Muster von vorn.
  const dran = (reihen % rapport) + 1;
  const mal = Math.floor(reihen / rapport) + 1;
  $('muster').textContent = `Jetzt Musterreihe ${dran} von ${rapport}, zum ${mal}. Mal`;
  $('punkte').innerHTML = Array.from(
    { length: rapport },
    (_, i) => `<i class="${i < dran - 1 ? 'fertig' : ''}"></i>`,
  ).join('');
  $('minus').disabled = reihen === 0;
}

$('plus').onclick = () => {
  daten.projekte[daten.offen].reihen++;
  speichern();
};

$('minus').onclick = () => {
  daten.projekte[daten.offen].reihen--;
  speichern();
};

$('weg').onclick = () => {
  if (!confirm(`„${daten.projekte[daten.offen].name}“ löschen?`)) return;
  daten.projekte.splice(daten.offen, 1);
  daten.offen = 0;
  speichern();
};

form.onsubmit = (ereignis) => {
  ereignis.preventDefault();
  daten.projekte.push({
    name: form.name.value.trim(),
    rapport: Number(form.rapport.value),
    reihen: 0,
  });
  daten.offen = daten.projekte.length - 1;
  form.reset();
  speichern();
};

zeigen();
