const $ = (id) => document.getElementById(id);
const dialog = document.querySelector('dialog');
const text = (datum) => datum.toLocaleDateString('sv');
const mittag = (tag) => new Date(`${tag}T12:00`);

let tonnen = (await kivostrell.storage.get('tonnen')).value ?? [];
let gewaehlt = null;

function plus(tag, tage) {
  const datum = mittag(tag);
  datum.setDate(datum.getDate() + tage);
  return text(datum);
}

/** Die nächsten Abholungen einer Tonne; `regulaer` ist der Tag, an dem sie sonst käme. */
function termine(tonne, anzahl) {
  const heute = text(new Date());
  const schritt = tonne.wochen * 7;
  const liste = [];
  // Ein verschobener Termin kann auch nach seinem regulären Tag noch kommen.
  let tag = tonne.start;
  while (plus(tag, schritt) < plus(heute, -14)) tag = plus(tag, schritt);
  for (; liste.length < anzahl; tag = plus(tag, schritt)) {
    const wann = tonne.verschoben[tag] ?? tag;
    if (wann >= heute) liste.push({ tonne, wann, regulaer: tag });
  }
  return liste;
}

function inTagen(tag) {
  const tage = Math.round((mittag(tag) - mittag(text(new Date()))) / 86400000);
  return ['heute', 'morgen', 'übermorgen'][tage] ?? `in ${tage} Tagen`;
}

function zeige() {
  const alle = tonnen
    .flatMap((tonne) => termine(tonne, 4))
    .sort((a, b) => a.wann.localeCompare(b.wann));
  if (alle.length) {
    const zuerst = alle.filter(({ wann }) => wann === alle[0].wann);
    const namen = zuerst.map(({ tonne }) => tonne.name);
    $('naechste').textContent = `${namen.join(' und ')} ${inTagen(alle[0].wann)}`;
  } else {
    $('naechste').textContent = 'Noch keine Tonne eingetragen';
  }
  $('termine').replaceChildren(
    ...alle.slice(0, 8).map((termin) => {
      const { tonne, wann, regulaer } = termin;
      const li = document.createElement('li');
      li.innerHTML =
        '<i></i><span><b></b><small></small></span><button>Verschieben</button><button>Löschen</button>';
      li.querySelector('i').style.background = tonne.farbe;
      li.querySelector('b').textContent = tonne.name;
      const datum = mittag(wann).toLocaleDateString('de-DE', {
        weekday: 'long',
        day: 'numeric',
        month: 'long',
      });
      li.querySelector('small').textContent = `${datum}${wann === regulaer ? '' : ' (verschoben)'}`;
      const [verschieben, loeschen] = li.querySelectorAll('button');
      verschieben.ariaLabel = `${tonne.name} am ${datum} verschieben`;
      verschieben.onclick = () => {
        gewaehlt = termin;
        $('frage').textContent = `${tonne.name} kommt statt am ${datum} am`;
        $('verschieben').tag.value = wann;
        dialog.showModal();
      };
      loeschen.ariaLabel = `${tonne.name} löschen`;
      loeschen.onclick = () => {
        if (confirm(`${tonne.name} mit allen Terminen löschen?`))
          sichere(tonnen.filter((t) => t !== tonne));
      };
      return li;
    }),
  );
}

function sichere(liste) {
  tonnen = liste;
  kivostrell.storage.set('tonnen', tonnen);
  zeige();
}

$('neu').onsubmit = (ereignis) => {
  ereignis.preventDefault();
  const { name, wochen, start, farbe } = ereignis.target.elements;
  const neue = { name: name.value.trim(), wochen: Number(wochen.value), start: start.value };
  sichere([...tonnen, { ...neue, farbe: farbe.value, verschoben: {} }]);
  name.value = '';
};

$('verschieben').onsubmit = (ereignis) => {
  ereignis.preventDefault();
  const { tonne, regulaer } = gewaehlt;
  tonne.verschoben[regulaer] = ereignis.target.tag.value;
  dialog.close();
  sichere(tonnen);
};
$('abbrechen').onclick = () => dialog.close();

zeige();
