const JOURS = ['Lundi', 'Mardi', 'Mercredi', 'Jeudi', 'Vendredi', 'Samedi', 'Dimanche'];
const vue = document.getElementById('vue');
const menus = (await kivostrell.storage.get('menus')).value ?? { plats: [], semaine: {}, pris: [] };
let ouverte = menus.plats.length ? 'semaine' : 'plats';

const sur = (texte) => texte.replace(/[&<>"]/g, (signe) => `&#${signe.charCodeAt(0)};`);
const enregistrer = () => kivostrell.storage.set('menus', menus);

// « 500 g farine », « 2 oignons » ou « sel »
function lireLigne(ligne) {
  const trouve = ligne
    .trim()
    .match(/^(\d+(?:[.,]\d+)?)\s*(?:(kg|g|ml|cl|l)\s+)?(?:de |d['’])?(.+)$/i);
  if (!trouve) return { nom: ligne.trim(), unite: '', quantite: 0 };
  const [, nombre, unite = '', nom] = trouve;
  return enBase({ nom, unite: unite.toLowerCase(), quantite: Number(nombre.replace(',', '.')) });
}

function enBase(ingredient) {
  const facteurs = { kg: ['g', 1000], cl: ['ml', 10], l: ['ml', 1000] };
  const [unite, facteur] = facteurs[ingredient.unite] ?? [ingredient.unite, 1];
  return { ...ingredient, unite, quantite: ingredient.quantite * facteur };
}

function courses() {
  const total = new Map();
  const choisis = JOURS.map((jour) => menus.semaine[jour]).filter(Boolean);
  for (const nom of choisis) {
    const plat = menus.plats.find((un) => un.nom === nom);
    for (const ingredient of plat?.ingredients.map(lireLigne) ?? []) {
      const cle = `${ingredient.nom.toLowerCase().replace(/s$/, '')}|${ingredient.unite}`;
      const deja = total.get(cle);
      if (deja) deja.quantite += ingredient.quantite;
      else total.set(cle, ingredient);
    }
  }
  return [...total.values()].sort((a, b) => a.nom.localeCompare(b.nom, 'fr'));
}

function ecrire({ nom, unite, quantite }) {
  if (!quantite) return nom;
  const [nombre, mesure] =
    unite === 'g' && quantite >= 1000
      ? [quantite / 1000, 'kg']
      : unite === 'ml' && quantite >= 1000
        ? [quantite / 1000, 'l']
        : [quantite, unite];
  return `${nombre.toLocaleString('fr-FR')} ${mesure ? `${mesure} ` : ''}${nom}`;
}

const vues = {
  semaine() {
    const options = (choisi) =>
      ['', ...menus.plats.map(({ nom }) => nom)]
        .map(
          (nom) =>
            `<option value="${sur(nom)}" ${nom === choisi ? 'selected' : ''}>${sur(nom) || '–'}</option>`,
        )
        .join('');
    vue.innerHTML = `<h1>On mange quoi ?</h1>${JOURS.map(
      (jour) =>
        `<label class="jour">${jour}<select data-jour="${jour}">${options(menus.semaine[jour] ?? '')}</select></label>`,
    ).join('')}<p><button id="vider">Vider la semaine</button></p>`;
    vue.querySelector('#vider').onclick = () => {
      menus.semaine = {};
      menus.pris = [];
      enregistrer();
      vues.semaine();
    };
  },

  plats() {
    vue.innerHTML = `<h1>Nos plats</h1><ul>${menus.plats
      .map(
        ({ nom, ingredients }, i) =>
          `<li><span>${sur(nom)}<small>${sur(ingredients.join(', '))}</small></span><button data-plat="${i}" aria-label="Supprimer ${sur(nom)}">Supprimer</button></li>`,
      )
      .join('')}</ul>
      <form><label>Nouveau plat <input name="nom" required maxlength="50" autocomplete="off"></label>
      <label>Ingrédients, un par ligne <textarea name="ingredients" required placeholder="2 oignons&#10;500 g farine"></textarea></label>
      <button class="principal">Ajouter le plat</button></form>`;
    vue.querySelector('form').onsubmit = (evenement) => {
      evenement.preventDefault();
      const { nom, ingredients } = Object.fromEntries(new FormData(evenement.target));
      const lignes = ingredients
        .split('\n')
        .map((ligne) => ligne.trim())
        .filter(Boolean);
      menus.plats = menus.plats.filter((plat) => plat.nom !== nom.trim());
      menus.plats.push({ nom: nom.trim(), ingredients: lignes });
      enregistrer();
      vues.plats();
    };
  },

  courses() {
    const lignes = courses().map(ecrire);
    vue.innerHTML = `<h1>Liste de courses</h1>${lignes.length ? '' : '<p>Pose un plat sur un jour pour remplir la liste.</p>'}
      <ul>${lignes.map((ligne) => `<li><label><input type="checkbox" value="${sur(ligne)}" ${menus.pris.includes(ligne) ? 'checked' : ''}> ${sur(ligne)}</label></li>`).join('')}</ul>`;
  },
};

function ouvrir(nom) {
  ouverte = nom;
  for (const onglet of document.querySelectorAll('[role=tab]'))
    onglet.ariaSelected = String(onglet.dataset.vue === nom);
  vues[nom]();
}

document.querySelector('nav').onclick = ({ target }) =>
  target.dataset.vue && ouvrir(target.dataset.vue);
vue.addEventListener('change', ({ target }) => {
  if (target.dataset.jour) menus.semaine[target.dataset.jour] = target.value;
  else if (target.type === 'checkbox') {
    menus.pris = menus.pris.filter((ligne) => ligne !== target.value);
    if (target.checked) menus.pris.push(target.value);
  }
  enregistrer();
});
vue.addEventListener('click', ({ target }) => {
  if (!target.dataset.plat) return;
  const [plat] = menus.plats.splice(target.dataset.plat, 1);
  for (const jour of JOURS) if (menus.semaine[jour] === plat.nom) delete menus.semaine[jour];
  enregistrer();
  vues.plats();
});

ouvrir(ouverte);
