const $ = (id) => document.getElementById(id);
let personen = (await kivostrell.storage.get('personen')).value ?? []; // { name, partner }
let ziehung = [];
let dran = 0;
let istOffen = false;

const sichern = () => kivostrell.storage.set('personen', personen);

function zeigePersonen() {
  $('personen').replaceChildren(
    ...personen.map((person) => {
      const li = document.createElement('li');
      li.innerHTML = '<b></b><label>Paar mit <select></select></label><button>Weg</button>';
      li.querySelector('b').textContent = person.name;
      const auswahl = li.querySelector('select');
      auswahl.ariaLabel = `${person.name} ist ein Paar mit`;
      auswahl.append(new Option('niemandem', ''));
      for (const { name } of personen) if (name !== person.name) auswahl.append(new Option(name));
      auswahl.value = person.partner;
      auswahl.onchange = () => verbinde(person, auswahl.value);
      const weg = li.querySelector('button');
      weg.ariaLabel = `${person.name} macht nicht mit`;
      weg.onclick = () => {
        verbinde(person, '');
        personen = personen.filter((eine) => eine !== person);
        sichern();
        zeigePersonen();
      };
      return li;
    }),
  );
}

function verbinde(person, name) {
  for (const eine of personen) {
    if (eine.partner === person.name || (name && eine.partner === name)) eine.partner = '';
  }
  person.partner = name;
  const partner = personen.find((eine) => eine.name === name);
  if (partner) partner.partner = person.name;
  sichern();
  zeigePersonen();
}

const darf = (geber, empfaenger) =>
  geber.name !== empfaenger.name && geber.partner !== empfaenger.name;

function mische(liste) {
  return liste
    .map((wert) => ({ wert, platz: Math.random() }))
    .sort((a, b) => a.platz - b.platz)
    .map(({ wert }) => wert);
}

/** Verteilt der Reihe nach und geht zurück, wenn es nicht aufgeht. */
function verteile(geber, frei) {
  if (geber.length === 0) return [];
  const [erster, ...andere] = geber;
  for (const empfaenger of mische(frei)) {
    if (!darf(erster, empfaenger)) continue;
    const rest = verteile(
      andere,
      frei.filter((eine) => eine !== empfaenger),
    );
    if (rest) return [{ geber: erster.name, empfaenger: empfaenger.name }, ...rest];
  }
  return null;
}

function zeigeReihum() {
  const { geber, empfaenger } = ziehung[dran];
  const istLetzter = dran === ziehung.length - 1;
  $('wer').textContent = istOffen ? `${geber}, du beschenkst` : `Jetzt ist ${geber} dran`;
  $('gezogen').textContent = istOffen ? empfaenger : '';
  if (!istOffen) $('knopf').textContent = 'Ich bin allein, zeig es mir';
  else $('knopf').textContent = istLetzter ? 'Gemerkt, fertig' : 'Gemerkt, weitergeben';
}

document.querySelector('form').onsubmit = (ereignis) => {
  ereignis.preventDefault();
  const feld = ereignis.target.person;
  const name = feld.value.trim();
  const gibtEsSchon = personen.some((person) => person.name === name);
  $('hinweis').textContent = gibtEsSchon
    ? `${name} ist schon dabei. Nimm einen Zusatz zum Namen.`
    : '';
  if (!name || gibtEsSchon) return;
  personen.push({ name, partner: '' });
  feld.value = '';
  feld.focus();
  sichern();
  zeigePersonen();
};

$('losen').onclick = () => {
  const ergebnis = personen.length > 1 ? verteile(personen, personen) : null;
  $('hinweis').textContent = ergebnis
    ? ''
    : 'So geht es nicht auf. Es müssen mehr Leute mitmachen.';
  if (!ergebnis) return;
  ziehung = ergebnis;
  dran = 0;
  istOffen = false;
  $('runde').hidden = true;
  $('reihum').hidden = false;
  zeigeReihum();
};

$('knopf').onclick = () => {
  if (istOffen) dran++;
  istOffen = !istOffen;
  if (dran < ziehung.length) return zeigeReihum();
  ziehung = [];
  $('runde').hidden = false;
  $('reihum').hidden = true;
};

zeigePersonen();
