const OBEN = ['Einser', 'Zweier', 'Dreier', 'Vierer', 'Fünfer', 'Sechser'];
const UNTEN = [
  'Dreierpasch',
  'Viererpasch',
  'Full House',
  'Kleine Straße',
  'Große Straße',
  'Fünferpasch',
  'Chance',
];
const FEST = { 'Full House': 25, 'Kleine Straße': 30, 'Große Straße': 40, Fünferpasch: 50 };
const tabelle = document.querySelector('table');
const sieger = document.querySelector('#sieger');

let spieler = (await kivostrell.storage.get('spieler')).value ?? []; // { name, punkte: { Einser: 3 } }

const summe = ({ punkte }, felder) =>
  felder.reduce((bisher, feld) => bisher + (punkte[feld] ?? 0), 0);
const bonus = (einer) => (summe(einer, OBEN) >= 63 ? 35 : 0);
const gesamt = (einer) => summe(einer, OBEN) + bonus(einer) + summe(einer, UNTEN);

function moeglich(feld, wert) {
  if (wert === 0) return true;
  const augen = OBEN.indexOf(feld) + 1;
  if (augen > 0) return wert % augen === 0 && wert <= 5 * augen;
  return feld in FEST ? wert === FEST[feld] : wert >= 5 && wert <= 30;
}

function zeile(titel, inhalt, klasse = '') {
  const tr = document.createElement('tr');
  tr.className = klasse;
  const th = document.createElement('th');
  th.scope = 'row';
  th.textContent = titel;
  tr.append(th);
  for (const einer of spieler) {
    const td = document.createElement('td');
    td.append(inhalt(einer));
    tr.append(td);
  }
  return tr;
}

function eingabe(feld) {
  return (einer) => {
    const input = document.createElement('input');
    input.inputMode = 'numeric';
    input.ariaLabel = `${feld}, ${einer.name}`;
    input.value = einer.punkte[feld] ?? '';
    input.onchange = () => {
      const text = input.value.trim();
      const wert = Number(text);
      if (text === '') delete einer.punkte[feld];
      else if (moeglich(feld, wert)) einer.punkte[feld] = wert;
      else {
        sieger.textContent = `${text} geht bei „${feld}“ nicht.`;
        input.value = einer.punkte[feld] ?? '';
        return;
      }
      kivostrell.storage.set('spieler', spieler);
      rechne();
    };
    return input;
  };
}

function zeichne() {
  const kopf = document.createElement('thead');
  kopf.innerHTML = '<tr><th></th></tr>';
  for (const { name } of spieler) {
    const th = document.createElement('th');
    th.textContent = name;
    kopf.firstChild.append(th);
  }
  const platz = (art) => (einer) => {
    const b = document.createElement('b');
    b.dataset.art = art;
    b.dataset.spieler = spieler.indexOf(einer);
    return b;
  };
  const koerper = document.createElement('tbody');
  koerper.append(
    ...OBEN.map((feld) => zeile(feld, eingabe(feld))),
    zeile('Bonus', platz('bonus'), 'summe'),
    ...UNTEN.map((feld) => zeile(feld, eingabe(feld))),
    zeile('Gesamt', platz('gesamt'), 'summe'),
  );
  tabelle.replaceChildren(...(spieler.length ? [kopf, koerper] : []));
  rechne();
}

function rechne() {
  for (const b of tabelle.querySelectorAll('b')) {
    const einer = spieler[b.dataset.spieler];
    b.textContent = b.dataset.art === 'bonus' ? bonus(einer) : gesamt(einer);
  }
  const felder = [...OBEN, ...UNTEN];
  const istFertig =
    spieler.length > 0 && spieler.every(({ punkte }) => felder.every((feld) => feld in punkte));
  const hoechste = Math.max(...spieler.map(gesamt));
  const beste = spieler.filter((einer) => gesamt(einer) === hoechste).map(({ name }) => name);
  sieger.textContent = istFertig
    ? `${beste.join(' und ')} ${beste.length > 1 ? 'gewinnen' : 'gewinnt'} mit ${hoechste} Punkten`
    : '';
}

function setze(liste) {
  spieler = liste;
  kivostrell.storage.set('spieler', spieler);
  zeichne();
}

document.querySelector('form').onsubmit = (ereignis) => {
  ereignis.preventDefault();
  const feld = ereignis.target.querySelector('input');
  setze([...spieler, { name: feld.value.trim(), punkte: {} }]);
  feld.value = '';
};
document.querySelector('#neu').onclick = () => {
  if (confirm('Alle Punkte löschen und neu anfangen?'))
    setze(spieler.map(({ name }) => ({ name, punkte: {} })));
};
document.querySelector('#leer').onclick = () => {
  if (confirm('Den Block für andere Spieler leeren?')) setze([]);
};

zeichne();
