const CHOIX = { oui: 'Oui', peut: 'Peut-être', non: 'Non' };
const $ = (id) => document.getElementById(id);
const enMots = (jour) =>
  new Date(`${jour}T12:00`).toLocaleDateString('fr-FR', {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
  });

const sondage = (await kivostrell.storage.get('sondage')).value ?? { jours: [], reponses: [] };

const qui = (jour, choix) =>
  sondage.reponses.filter(({ avis }) => avis[jour] === choix).map(({ prenom }) => prenom);

const compare = (a, b) =>
  qui(b, 'oui').length - qui(a, 'oui').length || qui(a, 'non').length - qui(b, 'non').length;

function meilleures() {
  const tries = sondage.jours.toSorted(compare);
  return tries.filter((jour) => compare(jour, tries[0]) === 0 && qui(jour, 'oui').length > 0);
}

function afficher() {
  const gagnantes = meilleures();
  if (!sondage.jours.length) $('meilleure').textContent = 'Propose une première date.';
  else if (!gagnantes.length) $('meilleure').textContent = "Personne n'a encore dit oui.";
  else $('meilleure').textContent = `Le mieux : ${gagnantes.map(enMots).join(' ou ')}`;

  $('dates').replaceChildren(
    ...sondage.jours.map((jour) => {
      const bloc = document.createElement('div');
      bloc.className = gagnantes.includes(jour) ? 'date gagne' : 'date';
      bloc.innerHTML = '<b></b><span></span><button>Retirer</button><small></small>';
      bloc.querySelector('b').textContent = enMots(jour);
      const comptes = Object.keys(CHOIX).map(
        (choix) => `${qui(jour, choix).length} ${CHOIX[choix].toLowerCase()}`,
      );
      bloc.querySelector('span').textContent = comptes.join(', ');
      bloc.querySelector('small').textContent = qui(jour, 'oui').join(', ');
      const retirer = bloc.querySelector('button');
      retirer.ariaLabel = `Retirer le ${enMots(jour)}`;
      retirer.onclick = () => {
        sondage.jours = sondage.jours.filter((autre) => autre !== jour);
        enregistrer();
      };
      return bloc;
    }),
  );

  $('repondre').hidden = sondage.jours.length === 0;
  $('questions').replaceChildren(
    ...sondage.jours.map((jour) => {
      const groupe = document.createElement('fieldset');
      const boutons = Object.entries(CHOIX).map(
        ([valeur, mot]) =>
          `<label><input type="radio" name="${jour}" value="${valeur}" required> ${mot}</label>`,
      );
      groupe.innerHTML = `<legend>${enMots(jour)}</legend>${boutons.join('')}`;
      return groupe;
    }),
  );
}

function enregistrer() {
  afficher();
  kivostrell.storage.set('sondage', sondage);
}

$('proposer').onsubmit = (evenement) => {
  evenement.preventDefault();
  const { jour } = Object.fromEntries(new FormData(evenement.target));
  if (!sondage.jours.includes(jour)) sondage.jours.push(jour);
  sondage.jours.sort();
  evenement.target.reset();
  enregistrer();
};

$('repondre').onsubmit = (evenement) => {
  evenement.preventDefault();
  const { prenom, ...avis } = Object.fromEntries(new FormData(evenement.target));
  const nom = prenom.trim();
  const estAutre = (reponse) => reponse.prenom.toLowerCase() !== nom.toLowerCase();
  sondage.reponses = [...sondage.reponses.filter(estAutre), { prenom: nom, avis }];
  evenement.target.reset();
  enregistrer();
};

afficher();
