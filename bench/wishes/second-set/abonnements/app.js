const form = document.querySelector('form');
const liste = document.querySelector('ul');
const euros = (montant) => montant.toLocaleString('fr-FR', { style: 'currency', currency: 'EUR' });
const PERIODES = { 1: 'par mois', 3: 'par trimestre', 12: 'par an' };

let abonnements = (await kivostrell.storage.get('abonnements')).value ?? [];

const parMois = ({ prix, mois }) => prix / mois;

function afficher() {
  const actifs = abonnements.filter(({ enPause }) => !enPause);
  const total = actifs.reduce((somme, abonnement) => somme + parMois(abonnement), 0);
  document.getElementById('mois').textContent = `${euros(total)} par mois`;
  document.getElementById('an').textContent = `Soit ${euros(total * 12)} par an.`;
  const tries = abonnements.toSorted((a, b) => parMois(b) - parMois(a));
  liste.replaceChildren(...tries.map(ligne));
}

function ligne(abonnement) {
  const { nom, prix, mois, enPause } = abonnement;
  const li = document.createElement('li');
  li.classList.toggle('pause', Boolean(enPause));
  const texte = document.createElement('div');
  texte.textContent = nom;
  const detail = document.createElement('small');
  detail.textContent = `${euros(prix)} ${PERIODES[mois]}${mois === 1 ? '' : `, soit ${euros(parMois(abonnement))} par mois`}`;
  texte.append(detail);
  const pause = document.createElement('button');
  pause.textContent = enPause ? 'Reprendre' : 'Mettre en pause';
  pause.ariaLabel = `${pause.textContent} : ${nom}`;
  pause.onclick = () => {
    abonnement.enPause = !enPause;
    enregistrer();
  };
  const supprimer = document.createElement('button');
  supprimer.textContent = 'Supprimer';
  supprimer.ariaLabel = `Supprimer : ${nom}`;
  supprimer.onclick = () => {
    if (!confirm(`Supprimer ${nom} ?`)) return;
    abonnements = abonnements.filter((autre) => autre !== abonnement);
    enregistrer();
  };
  li.append(texte, pause, supprimer);
  return li;
}

function enregistrer() {
  afficher();
  kivostrell.storage.set('abonnements', abonnements);
}

form.onsubmit = (evenement) => {
  evenement.preventDefault();
  const prix = Number(form.prix.value.replace(/[\s€]/g, '').replace(',', '.'));
  document.getElementById('erreur').textContent = prix > 0 ? '' : 'Écris le prix comme ceci : 9,99';
  if (!(prix > 0)) return;
  abonnements.push({ nom: form.nom.value.trim(), prix, mois: Number(form.periode.value) });
  form.reset();
  form.nom.focus();
  enregistrer();
};

afficher();
