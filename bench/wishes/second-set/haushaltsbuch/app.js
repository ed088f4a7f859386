const $ = (id) => document.getElementById(id);
const form = document.querySelector('form');
const euro = (cent) => (cent / 100).toLocaleString('de-DE', { style: 'currency', currency: 'EUR' });
const heute = new Date().toLocaleDateString('sv');
let monat = heute.slice(0, 7);
let eintraege = [];

// „1.250,50“, „12,9“ und „12.90“ in Cent
function lies(text) {
  let zahl = text.replace(/[\s€]/g, '');
  if (zahl.includes(',')) zahl = zahl.replaceAll('.', '').replace(',', '.');
  else if (/^\d{1,3}(\.\d{3})+$/.test(zahl)) zahl = zahl.replaceAll('.', '');
  return /^\d+(\.\d{1,2})?$/.test(zahl) ? Math.round(Number(zahl) * 100) : null;
}

const summe = (liste) => liste.reduce((bisher, { cent }) => bisher + cent, 0);

function zeige() {
  const diese = eintraege.filter(({ tag }) => tag.startsWith(monat));
  const uebertrag = summe(eintraege.filter(({ tag }) => tag.slice(0, 7) < monat));
  const rein = summe(diese.filter(({ cent }) => cent > 0));
  const raus = summe(diese.filter(({ cent }) => cent < 0));
  const datum = new Date(`${monat}-15T12:00`);
  $('monat').textContent = datum.toLocaleDateString('de-DE', { month: 'long', year: 'numeric' });
  $('uebrig').textContent = `${euro(uebertrag + rein + raus)} übrig`;
  $('summen').innerHTML = `
    <div><dt>Aus den Monaten davor</dt><dd>${euro(uebertrag)}</dd></div>
    <div><dt>Einnahmen</dt><dd>${euro(rein)}</dd></div>
    <div><dt>Ausgaben</dt><dd>${euro(0 - raus)}</dd></div>`;
  zeigeThemen(diese.filter(({ cent }) => cent < 0));
  $('eintraege').replaceChildren(...diese.map(zeile));
  if (diese.length === 0) $('eintraege').textContent = 'In diesem Monat steht noch nichts.';
  $('themen').replaceChildren(
    ...[...new Set(eintraege.map((e) => e.wofuer))].map((t) => new Option(t)),
  );
}

function zeigeThemen(ausgaben) {
  const themen = new Map();
  for (const { wofuer, cent } of ausgaben) themen.set(wofuer, (themen.get(wofuer) ?? 0) - cent);
  const sortiert = [...themen].sort((a, b) => b[1] - a[1]);
  $('themenliste').innerHTML = sortiert.length ? '<h2>Dafür geht das Geld weg</h2>' : '';
  for (const [thema, cent] of sortiert) {
    const balken = document.createElement('div');
    balken.className = 'balken';
    balken.innerHTML = `<span></span><i style="width: ${(cent / sortiert[0][1]) * 100}%"></i><b>${euro(cent)}</b>`;
    balken.firstChild.textContent = thema;
    $('themenliste').append(balken);
  }
}

function zeile({ id, tag, wofuer, cent }) {
  const li = document.createElement('li');
  li.innerHTML = `<small>${tag.slice(8)}.${tag.slice(5, 7)}.</small><span></span><b>${euro(cent)}</b><button>Löschen</button>`;
  li.querySelector('span').textContent = wofuer;
  li.querySelector('button').ariaLabel = `${wofuer} löschen`;
  li.querySelector('button').onclick = async () => {
    if (!confirm(`„${wofuer}“ löschen?`)) return;
    await kivostrell.db.exec('DELETE FROM eintraege WHERE id = ?', [id]);
    lade();
  };
  return li;
}

async function lade() {
  const antwort = await kivostrell.db.query('SELECT * FROM eintraege ORDER BY tag DESC, id DESC');
  eintraege = antwort.rows ?? [];
  zeige();
}

function blaettere(schritt) {
  const [jahr, nummer] = monat.split('-').map(Number);
  monat = new Date(jahr, nummer - 1 + schritt, 15).toLocaleDateString('sv').slice(0, 7);
  zeige();
}
$('zurueck').onclick = () => blaettere(-1);
$('weiter').onclick = () => blaettere(1);

form.onsubmit = async (ereignis) => {
  ereignis.preventDefault();
  const cent = lies(form.betrag.value);
  $('fehler').textContent = cent ? '' : 'Schreib den Betrag als Zahl, zum Beispiel 12,90.';
  if (!cent) return;
  const vorzeichen = Number(ereignis.submitter?.value ?? -1);
  const werte = [form.tag.value, form.wofuer.value.trim(), cent * vorzeichen];
  await kivostrell.db.exec('INSERT INTO eintraege (tag, wofuer, cent) VALUES (?, ?, ?)', werte);
  monat = form.tag.value.slice(0, 7);
  form.betrag.value = form.wofuer.value = '';
  form.betrag.focus();
  lade();
};

form.tag.value = heute;
zeige();
await kivostrell.db.exec(
  'CREATE TABLE IF NOT EXISTS eintraege (id INTEGER PRIMARY KEY, tag TEXT, wofuer TEXT, cent INTEGER)',
);
lade();
