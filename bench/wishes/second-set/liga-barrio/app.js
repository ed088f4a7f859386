const app = document.getElementById('app');
let liga = (await kivostrell.storage.get('liga')).value; // { equipos, jornadas: [[{ local, visitante, goles }]] }

const seguro = (texto) => texto.replace(/[&<>"]/g, (signo) => `&#${signo.charCodeAt(0)};`);

/** El primero se queda quieto y los demás giran alrededor. */
function hacerJornadas(equipos) {
  const rueda = equipos.length % 2 ? [...equipos, null] : [...equipos];
  const jornadas = [];
  for (let vuelta = 1; vuelta < rueda.length; vuelta++) {
    const partidos = [];
    for (let i = 0; i < rueda.length / 2; i++) {
      const local = rueda[i];
      const visitante = rueda[rueda.length - 1 - i];
      partidos.push({ local, visitante, goles: ['', ''] });
    }
    jornadas.push(partidos);
    rueda.splice(1, 0, rueda.pop());
  }
  return jornadas;
}

function clasificacion() {
  const tabla = new Map(
    liga.equipos.map((nombre) => [nombre, { nombre, jugados: 0, puntos: 0, favor: 0, contra: 0 }]),
  );
  for (const { local, visitante, goles } of liga.jornadas.flat()) {
    if (goles[0] === '' || goles[1] === '') continue;
    const [a, b] = goles.map(Number);
    anotar(tabla.get(local), a, b);
    anotar(tabla.get(visitante), b, a);
  }
  return [...tabla.values()].sort(
    (a, b) => b.puntos - a.puntos || b.favor - b.contra - (a.favor - a.contra) || b.favor - a.favor,
  );
}

function anotar(equipo, favor, contra) {
  equipo.jugados++;
  equipo.favor += favor;
  equipo.contra += contra;
  if (favor > contra) equipo.puntos += 3;
  else if (favor === contra) equipo.puntos += 1;
}

function pintarTabla() {
  const filas = clasificacion().map(
    ({ nombre, jugados, puntos, favor, contra }, i) =>
      `<tr><td>${i + 1}</td><td>${seguro(nombre)}</td><td>${jugados}</td><td>${favor}:${contra}</td><td>${favor - contra}</td><td>${puntos}</td></tr>`,
  );
  document.querySelector('tbody').innerHTML = filas.join('');
}

function pintarPartido({ local, visitante, goles }, jornada, numero) {
  if (!local || !visitante) return `<p>Descansa ${seguro(local ?? visitante)}</p>`;
  const campo = (equipo, lado) =>
    `<input inputmode="numeric" data-sitio="${jornada},${numero},${lado}" value="${goles[lado]}" aria-label="Jornada ${jornada + 1}, goles de ${seguro(equipo)}">`;
  return `<div class="partido"><span>${seguro(local)}</span>${campo(local, 0)}${campo(visitante, 1)}<span>${seguro(visitante)}</span></div>`;
}

function pintarLiga() {
  app.innerHTML = `<h1>Liga del barrio</h1>
    <table><thead><tr><th></th><th>Equipo</th><th>PJ</th><th>Goles</th><th>Dif.</th><th>Puntos</th></tr></thead><tbody></tbody></table>
    <div class="jornadas">${liga.jornadas
      .map(
        (partidos, j) =>
          `<section><h2>Jornada ${j + 1}</h2>${partidos.map((p, n) => pintarPartido(p, j, n)).join('')}</section>`,
      )
      .join('')}</div>
    <button id="nueva">Otra liga</button>`;
  pintarTabla();
  document.getElementById('nueva').onclick = () => {
    if (!confirm('Se borran los equipos y los resultados. ¿Empezar otra liga?')) return;
    liga = null;
    guardar();
    pintar();
  };
}

function pintarInicio() {
  app.innerHTML = `<h1>Liga del barrio</h1>
    <form><label for="equipos">Equipos, uno por línea</label><textarea id="equipos"></textarea>
    <p class="error" role="alert"></p><button class="principal">Hacer las jornadas</button></form>`;
  app.querySelector('form').onsubmit = (evento) => {
    evento.preventDefault();
    const lineas = document.getElementById('equipos').value.split('\n');
    const equipos = [...new Set(lineas.map((linea) => linea.trim()).filter(Boolean))];
    if (equipos.length < 2) {
      app.querySelector('.error').textContent = 'Hacen falta dos equipos distintos como mínimo.';
      return;
    }
    liga = { equipos, jornadas: hacerJornadas(equipos) };
    guardar();
    pintar();
  };
}

const guardar = () => kivostrell.storage.set('liga', liga);
const pintar = () => (liga ? pintarLiga() : pintarInicio());

app.addEventListener('input', ({ target }) => {
  if (!target.dataset.sitio) return;
  const [jornada, numero, lado] = target.dataset.sitio.split(',');
  target.value = target.value.replace(/\D/g, '').slice(0, 2);
  liga.jornadas[jornada][numero].goles[lado] = target.value;
  guardar();
  pintarTabla();
});

pintar();
