const $ = (selecteur) => document.querySelector(selecteur);
const dialogue = $('#nouveau');
const form = $('#nouveau form');
const AVIS = ['Pas encore noté', 'Pas aimé', 'Correct', 'Très bon'];
const annee = new Date().getFullYear();
let vins = [];

const db = async (methode, ...arguments_) => {
  const reponse = await kivostrell.db[methode](...arguments_);
  if (reponse.__error) {
    $('#total').textContent = `La cave ne répond pas : ${reponse.message}`;
    throw new Error(reponse.message);
  }
  return reponse;
};

function conseil({ de, jusque }) {
  if (annee < de) return `À garder jusqu'en ${de}`;
  if (annee > jusque) return `Aurait dû être bu avant fin ${jusque}`;
  if (annee === jusque) return 'À boire cette année';
  return `À boire d'ici ${jusque}`;
}

function fiche(vin) {
  const article = document.createElement('article');
  article.innerHTML =
    '<div><span></span><small></small></div><select></select><b></b><button>Ouvrir une bouteille</button>';
  article.querySelector('span').textContent = `${vin.nom} ${vin.annee}`;
  const note = article.querySelector('small');
  note.textContent = vin.nombre ? conseil(vin) : 'Plus de bouteille';
  note.classList.toggle('vite', vin.nombre > 0 && annee >= vin.jusque);
  const avis = article.querySelector('select');
  avis.append(...AVIS.map((texte, valeur) => new Option(texte, valeur)));
  avis.value = vin.avis;
  avis.ariaLabel = `Avis sur ${vin.nom} ${vin.annee}`;
  avis.onchange = () =>
    db('exec', 'UPDATE vins SET avis = ? WHERE id = ?', [Number(avis.value), vin.id]);
  article.querySelector('b').textContent = vin.nombre || '';
  const ouvrir = article.querySelector('button');
  ouvrir.ariaLabel = `Ouvrir une bouteille de ${vin.nom} ${vin.annee}`;
  ouvrir.hidden = vin.nombre === 0;
  ouvrir.onclick = async () => {
    await db('exec', 'UPDATE vins SET nombre = nombre - 1 WHERE id = ? AND nombre > 0', [vin.id]);
    lire();
  };
  return article;
}

function afficher() {
  const enCave = vins.filter(({ nombre }) => nombre > 0);
  const bus = vins.filter(({ nombre }) => nombre === 0);
  const bouteilles = enCave.reduce((somme, { nombre }) => somme + nombre, 0);
  $('#total').textContent = bouteilles
    ? `${bouteilles} ${bouteilles > 1 ? 'bouteilles' : 'bouteille'}`
    : 'La cave est vide. Ajoute ton premier vin.';
  $('#vins').replaceChildren(...enCave.map(fiche));
  $('#bus').replaceChildren(...bus.map(fiche));
  $('#titre-bus').hidden = bus.length === 0;
}

async function lire() {
  vins = (await db('query', 'SELECT * FROM vins ORDER BY jusque, de, nom')).rows;
  afficher();
}

$('#ajouter').onclick = () => {
  form.reset();
  $('.erreur').textContent = '';
  dialogue.showModal();
};
$('[data-fermer]').onclick = () => dialogue.close();

form.onsubmit = async (evenement) => {
  evenement.preventDefault();
  const { nom, annee: millesime, nombre, de, jusque } = Object.fromEntries(new FormData(form));
  if (Number(jusque) < Number(de)) {
    $('.erreur').textContent = 'La dernière année vient avant la première.';
    return;
  }
  const valeurs = [nom.trim(), ...[millesime, nombre, de, jusque].map(Number)];
  await db(
    'exec',
    'INSERT INTO vins (nom, annee, nombre, de, jusque, avis) VALUES (?, ?, ?, ?, ?, 0)',
    valeurs,
  );
  dialogue.close();
  lire();
};

await db(
  'exec',
  'CREATE TABLE IF NOT EXISTS vins (id INTEGER PRIMARY KEY, nom TEXT, annee INTEGER, nombre INTEGER, de INTEGER, jusque INTEGER, avis INTEGER)',
);
lire();
