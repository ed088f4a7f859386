const MOIS = [
  'janvier',
  'février',
  'mars',
  'avril',
  'mai',
  'juin',
  'juillet',
  'août',
  'septembre',
  'octobre',
  'novembre',
  'décembre',
];
const $ = (id) => document.getElementById(id);
const form = document.querySelector('form');
let legumes = (await kivostrell.storage.get('potager')).value ?? []; // { nom, semis: [9, 1], recolte: [5, 6] }
let choisi = new Date().getMonth();

// De novembre à février, la période passe par la fin de l'année.
const comprend = ([debut, fin], mois) =>
  debut <= fin ? mois >= debut && mois <= fin : mois >= debut || mois <= fin;

function noms(periode) {
  const liste = legumes.filter((legume) => comprend(legume[periode], choisi)).map(({ nom }) => nom);
  return liste.sort((a, b) => a.localeCompare(b, 'fr')).join(', ') || 'Rien ce mois-ci';
}

function afficher() {
  const nom = MOIS[choisi];
  $('titre').textContent = `Le potager ${/^[ao]/.test(nom) ? "d'" : 'de '}${nom}`;
  $('semer').textContent = noms('semis');
  $('recolter').textContent = noms('recolte');
  $('mois').replaceChildren(
    ...MOIS.map((mois, numero) => {
      const bouton = document.createElement('button');
      bouton.textContent = mois.length > 5 ? `${mois.slice(0, 4)}.` : mois;
      bouton.ariaLabel = mois;
      bouton.ariaPressed = String(numero === choisi);
      bouton.onclick = () => {
        choisi = numero;
        afficher();
      };
      return bouton;
    }),
  );
  $('legumes').replaceChildren(
    ...legumes.map((legume) => {
      const ligne = document.createElement('div');
      ligne.className = 'legume';
      const annee = MOIS.map((_, mois) => {
        const semis = comprend(legume.semis, mois) ? 's' : '';
        return `<i class="${semis} ${comprend(legume.recolte, mois) ? 'r' : ''}"></i>`;
      }).join('');
      ligne.innerHTML = `<span></span><div class="annee">${annee}</div><button>Retirer</button>`;
      ligne.querySelector('span').textContent = legume.nom;
      ligne.querySelector('button').ariaLabel = `Retirer ${legume.nom}`;
      ligne.querySelector('button').onclick = () => {
        legumes = legumes.filter((autre) => autre !== legume);
        enregistrer();
      };
      return ligne;
    }),
  );
}

function enregistrer() {
  kivostrell.storage.set('potager', legumes);
  afficher();
}

for (const champ of ['s1', 's2', 'r1', 'r2']) {
  form[champ].append(...MOIS.map((mois, numero) => new Option(mois, numero)));
}
[form.s1.value, form.s2.value, form.r1.value, form.r2.value] = [2, 4, 6, 8];

form.onsubmit = (evenement) => {
  evenement.preventDefault();
  const [s1, s2, r1, r2] = ['s1', 's2', 'r1', 'r2'].map((champ) => Number(form[champ].value));
  legumes.push({ nom: form.nom.value.trim(), semis: [s1, s2], recolte: [r1, r2] });
  form.nom.value = '';
  form.nom.focus();
  enregistrer();
};

afficher();
