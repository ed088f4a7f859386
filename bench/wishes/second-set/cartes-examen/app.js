const DELAIS = [0, 1, 3, 7, 15]; // jours d'attente pour chaque niveau
const $ = (id) => document.getElementById(id);
const form = document.querySelector('form');

function jour(dans = 0) {
  const date = new Date();
  date.setDate(date.getDate() + dans);
  return date.toLocaleDateString('sv');
}

async function executer(sql, valeurs = []) {
  const reponse = await kivostrell.db.exec(sql, valeurs);
  if (reponse.__error) throw new Error(reponse.message);
}

let cartes = [];
let file = []; // les cartes de la séance, dans l'ordre

async function lire() {
  const { rows } = await kivostrell.db.query('SELECT * FROM cartes ORDER BY prochain, id');
  cartes = rows;
  $('toutes').replaceChildren(
    ...cartes.map(({ id, question, prochain }) => {
      const li = document.createElement('li');
      const quand =
        prochain <= jour() ? "aujourd'hui" : `le ${prochain.split('-').reverse().join('/')}`;
      li.textContent = `${question}, à revoir ${quand} `;
      const bouton = document.createElement('button');
      bouton.textContent = 'Supprimer';
      bouton.ariaLabel = `Supprimer ${question}`;
      bouton.onclick = async () => {
        await executer('DELETE FROM cartes WHERE id = ?', [id]);
        file = file.filter((carte) => carte.id !== id);
        await lire();
        montrer();
      };
      li.append(bouton);
      return li;
    }),
  );
}

function montrer() {
  const [carte] = file;
  $('seance').hidden = !carte;
  if (!carte) {
    const suivante = cartes[0]?.prochain;
    $('titre').textContent = suivante
      ? `Fini pour aujourd'hui. Prochaine séance le ${suivante.split('-').reverse().join('/')}.`
      : 'Écris ta première carte.';
    return;
  }
  $('titre').textContent = file.length === 1 ? 'Encore 1 carte' : `Encore ${file.length} cartes`;
  $('question').textContent = carte.question;
  $('reponse').textContent = carte.reponse;
  retourner(false);
}

function retourner(estVisible) {
  for (const id of ['reponse', 'su', 'rate']) $(id).hidden = !estVisible;
  $('voir').hidden = estVisible;
}

async function noter(savait) {
  const carte = file.shift();
  carte.niveau = savait ? Math.min(carte.niveau + 1, DELAIS.length - 1) : 0;
  carte.prochain = jour(DELAIS[carte.niveau]);
  if (!savait) file.push(carte);
  await executer('UPDATE cartes SET niveau = ?, prochain = ? WHERE id = ?', [
    carte.niveau,
    carte.prochain,
    carte.id,
  ]);
  await lire();
  montrer();
}

$('voir').onclick = () => retourner(true);
$('su').onclick = () => noter(true);
$('rate').onclick = () => noter(false);

form.onsubmit = async (evenement) => {
  evenement.preventDefault();
  const valeurs = [form.question.value.trim(), form.reponse.value.trim(), jour()];
  await executer(
    'INSERT INTO cartes (question, reponse, niveau, prochain) VALUES (?, ?, 0, ?)',
    valeurs,
  );
  form.reset();
  form.question.focus();
  await lire();
  const nouvelle = cartes.reduce((a, b) => (a.id > b.id ? a : b));
  file.push(nouvelle);
  montrer();
};

await executer(
  'CREATE TABLE IF NOT EXISTS cartes (id INTEGER PRIMARY KEY, question TEXT, reponse TEXT, niveau INTEGER, prochain TEXT)',
);
await lire();
file = cartes.filter(({ prochain }) => prochain <= jour());
montrer();
