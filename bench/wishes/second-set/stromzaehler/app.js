const el = (id) => document.getElementById(id);
const tarif = el('tarif').elements;
const zahl = (wert, stellen = 0) =>
  wert.toLocaleString('de-DE', { minimumFractionDigits: stellen, maximumFractionDigits: stellen });

class Zaehler {
  async lade() {
    await kivostrell.db.exec(
      'CREATE TABLE IF NOT EXISTS ablesungen (tag TEXT PRIMARY KEY, stand REAL)',
    );
    const { rows } = await kivostrell.db.query('SELECT tag, stand FROM ablesungen ORDER BY tag');
    this.ablesungen = rows;
  }

  /** Die Zeiträume zwischen je zwei Ablesungen. */
  get zeitraeume() {
    return this.ablesungen.slice(1).map((bis, i) => {
      const von = this.ablesungen[i];
      const tage = Math.round((new Date(bis.tag) - new Date(von.tag)) / 86400000);
      return { tag: bis.tag, tage, proTag: (bis.stand - von.stand) / tage };
    });
  }

  get proTag() {
    const erste = this.ablesungen[0];
    const letzte = this.ablesungen.at(-1);
    const tage = Math.round((new Date(letzte.tag) - new Date(erste.tag)) / 86400000);
    return (letzte.stand - erste.stand) / tage;
  }

  passt(tag, stand) {
    const davor = this.ablesungen.findLast((eine) => eine.tag < tag);
    const danach = this.ablesungen.find((eine) => eine.tag > tag);
    return !(davor?.stand > stand || danach?.stand < stand);
  }
}

const zaehler = new Zaehler();

function zeige() {
  const { ablesungen, zeitraeume } = zaehler;
  if (zeitraeume.length) {
    const kwh = zaehler.proTag * 365;
    const kosten = (kwh * Number(tarif.arbeit.value)) / 100 + Number(tarif.grund.value) * 12;
    el('jahr').textContent = `${zahl(kosten)} €`;
    el('rechnung').textContent =
      `Bei ${zahl(zaehler.proTag, 1)} kWh am Tag sind das ${zahl(kwh)} kWh im Jahr.`;
  } else {
    el('jahr').textContent = 'Noch unbekannt';
    el('rechnung').textContent = 'Zwei Ablesungen genügen für die erste Schätzung.';
  }
  const hoechster = Math.max(...zeitraeume.map(({ proTag }) => proTag), 0.1);
  el('liste').innerHTML = ablesungen
    .map(({ tag, stand }) => {
      const zeitraum = zeitraeume.find((einer) => einer.tag === tag);
      const datum = tag.split('-').reverse().join('.');
      const verbrauch = zeitraum
        ? `${zahl(zeitraum.proTag, 1)} kWh am Tag<i style="width: ${(zeitraum.proTag / hoechster) * 100}%"></i>`
        : 'Beginn';
      return `<li><span>${datum}<small>${zahl(stand)}</small></span><div>${verbrauch}</div>
        <button data-tag="${tag}" aria-label="Ablesung vom ${datum} löschen">Löschen</button></li>`;
    })
    .reverse()
    .join('');
}

el('ablesen').onsubmit = async (ereignis) => {
  ereignis.preventDefault();
  const { tag, stand } = ereignis.target.elements;
  const passt = zaehler.passt(tag.value, Number(stand.value));
  el('fehler').hidden = passt;
  el('fehler').textContent = 'Der Stand passt nicht zu den Ablesungen davor und danach.';
  if (!passt) return;
  await kivostrell.db.exec('INSERT OR REPLACE INTO ablesungen VALUES (?, ?)', [
    tag.value,
    Number(stand.value),
  ]);
  stand.value = '';
  await zaehler.lade();
  zeige();
};

el('liste').onclick = async ({ target }) => {
  if (!target.dataset.tag || !confirm('Diese Ablesung löschen?')) return;
  await kivostrell.db.exec('DELETE FROM ablesungen WHERE tag = ?', [target.dataset.tag]);
  await zaehler.lade();
  zeige();
};

el('tarif').oninput = () => {
  kivostrell.storage.set('tarif', { arbeit: tarif.arbeit.value, grund: tarif.grund.value });
  zeige();
};

el('ablesen').elements.tag.value = new Date().toLocaleDateString('sv');
const { value: gemerkt } = await kivostrell.storage.get('tarif');
if (gemerkt) {
  tarif.arbeit.value = gemerkt.arbeit;
  tarif.grund.value = gemerkt.grund;
}
await zaehler.lade();
zeige();
