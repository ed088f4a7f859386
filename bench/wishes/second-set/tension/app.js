const form = document.querySelector('form');
const lista = document.querySelector('ul');
const texto = (fecha) => fecha.toLocaleDateString('sv');

await kivostrell.db.exec(
  'CREATE TABLE IF NOT EXISTS tomas (id INTEGER PRIMARY KEY, dia TEXT, momento TEXT, alta INTEGER, baja INTEGER, pulso INTEGER)',
);

function hace(dias) {
  const fecha = new Date();
  fecha.setDate(fecha.getDate() - dias);
  return texto(fecha);
}

const esAlta = ({ alta, baja }) => alta > 135 || baja > 85;

function media(tomas, momento) {
  const elegidas = tomas.filter((toma) => toma.momento === momento && toma.dia > hace(7));
  if (elegidas.length === 0) return { texto: '–' };
  const de = (campo) =>
    Math.round(elegidas.reduce((suma, toma) => suma + toma[campo], 0) / elegidas.length);
  const alta = de('alta');
  const baja = de('baja');
  return { alta, baja, texto: `${alta}/${baja}` };
}

async function mostrar() {
  const { rows } = await kivostrell.db.query(
    'SELECT * FROM tomas ORDER BY dia DESC, momento DESC, id DESC',
  );
  for (const momento of ['m', 'n']) {
    const resultado = media(rows, momento);
    const hueco = document.getElementById(`media-${momento}`);
    hueco.textContent = resultado.texto;
    hueco.className = esAlta(resultado) ? 'alta' : '';
  }
  lista.replaceChildren(...rows.map(fila));
}

function fila(toma) {
  const li = document.createElement('li');
  const dia = new Date(`${toma.dia}T12:00`).toLocaleDateString('es', {
    weekday: 'short',
    day: 'numeric',
    month: 'short',
  });
  const momento = toma.momento === 'm' ? 'mañana' : 'noche';
  li.innerHTML = `<span>${dia}, ${momento}</span><b class="${esAlta(toma) ? 'alta' : ''}">${toma.alta}/${toma.baja}</b>
    <span>pulso ${toma.pulso}</span><button aria-label="Borrar la de ${dia}, ${momento}">Borrar</button>`;
  li.querySelector('button').onclick = async () => {
    if (!confirm('¿Borrar esta toma?')) return;
    await kivostrell.db.exec('DELETE FROM tomas WHERE id = ?', [toma.id]);
    mostrar();
  };
  return li;
}

form.onsubmit = async (evento) => {
  evento.preventDefault();
  const { dia, momento, alta, baja, pulso } = form.elements;
  const valores = [
    dia.value,
    momento.value,
    ...[alta, baja, pulso].map((campo) => Number(campo.value)),
  ];
  const respuesta = await kivostrell.db.exec(
    'INSERT INTO tomas (dia, momento, alta, baja, pulso) VALUES (?, ?, ?, ?, ?)',
    valores,
  );
  if (respuesta.__error) return alert(`No se ha guardado: ${respuesta.message}`);
  alta.value = baja.value = pulso.value = '';
  mostrar();
};

form.dia.value = form.dia.max = texto(new Date());
form.momento.value = new Date().getHours() < 15 ? 'm' : 'n';
mostrar();
