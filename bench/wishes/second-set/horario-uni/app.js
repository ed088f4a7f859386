const DIAS = ['Lunes', 'Martes', 'Miércoles', 'Jueves', 'Viernes', 'Sábado'];
const dialogo = document.querySelector('dialog');
const form = document.querySelector('form');
const porId = (id) => document.getElementById(id);
let clases = [];

const minutos = (hora) => Number(hora.slice(0, 2)) * 60 + Number(hora.slice(3));
const haceFalta = async (llamada) => {
  const respuesta = await llamada;
  if (respuesta.__error) porId('ahora').textContent = `No se pudo: ${respuesta.message}`;
  return respuesta;
};

function siguiente() {
  const fecha = new Date();
  const hoy = (fecha.getDay() + 6) % 7; // el lunes es 0
  const ahora = fecha.getHours() * 60 + fecha.getMinutes();
  return clases
    .map((clase) => {
      let dias = (clase.dia - hoy + 7) % 7;
      if (dias === 0 && minutos(clase.fin) <= ahora) dias = 7;
      return { ...clase, dias, enCurso: dias === 0 && minutos(clase.inicio) <= ahora };
    })
    .sort((a, b) => a.dias - b.dias || minutos(a.inicio) - minutos(b.inicio))[0];
}

function pintar() {
  const clase = siguiente();
  if (!clase) porId('ahora').textContent = 'Añade tu primera clase.';
  else {
    const donde = clase.aula ? `, aula ${clase.aula}` : '';
    const dia = ['hoy', 'mañana'][clase.dias] ?? `el ${DIAS[clase.dia].toLowerCase()}`;
    porId('ahora').textContent = clase.enCurso
      ? `Ahora: ${clase.asignatura}${donde}, hasta las ${clase.fin}`
      : `Siguiente: ${clase.asignatura}${donde}, ${dia} a las ${clase.inicio}`;
  }
  const hoy = (new Date().getDay() + 6) % 7;
  porId('semana').replaceChildren(
    ...DIAS.map((nombre, dia) => {
      const columna = document.createElement('section');
      if (dia === hoy) columna.className = 'hoy';
      columna.innerHTML = `<h2>${nombre}</h2>`;
      columna.append(...clases.filter((una) => una.dia === dia).map(tarjeta));
      return columna;
    }),
  );
}

function tarjeta({ id, asignatura, inicio, fin, aula }) {
  const article = document.createElement('article');
  const cuando = document.createElement('small');
  cuando.textContent = `${inicio} a ${fin}${aula ? `, aula ${aula}` : ''}`;
  const quitar = document.createElement('button');
  quitar.textContent = 'Quitar';
  quitar.ariaLabel = `Quitar ${asignatura} de las ${inicio}`;
  quitar.onclick = async () => {
    if (!confirm(`¿Quitar ${asignatura}?`)) return;
    await haceFalta(kivostrell.db.exec('DELETE FROM clases WHERE id = ?', [id]));
    leer();
  };
  article.append(asignatura, cuando, quitar);
  return article;
}

async function leer() {
  const { rows } = await haceFalta(
    kivostrell.db.query('SELECT * FROM clases ORDER BY dia, inicio'),
  );
  clases = rows ?? [];
  pintar();
}

porId('nueva').onclick = () => {
  form.reset();
  porId('aviso').textContent = '';
  dialogo.showModal();
};
porId('cancelar').onclick = () => dialogo.close();

form.onsubmit = async (evento) => {
  evento.preventDefault();
  const { asignatura, dia, inicio, fin, aula } = Object.fromEntries(new FormData(form));
  const choque = clases.find(
    (una) => una.dia === Number(dia) && inicio < una.fin && fin > una.inicio,
  );
  if (fin <= inicio) porId('aviso').textContent = 'La clase tiene que acabar después de empezar.';
  else if (choque)
    porId('aviso').textContent =
      `Se pisa con ${choque.asignatura}, de ${choque.inicio} a ${choque.fin}.`;
  else {
    const valores = [asignatura.trim(), Number(dia), inicio, fin, aula.trim()];
    await haceFalta(
      kivostrell.db.exec(
        'INSERT INTO clases (asignatura, dia, inicio, fin, aula) VALUES (?, ?, ?, ?, ?)',
        valores,
      ),
    );
    dialogo.close();
    leer();
  }
};

form.dia.append(...DIAS.map((nombre, dia) => new Option(nombre, dia)));
pintar();
await haceFalta(
  kivostrell.db.exec(
    'CREATE TABLE IF NOT EXISTS clases (id INTEGER PRIMARY KEY, asignatura TEXT, dia INTEGER, inicio TEXT, fin TEXT, aula TEXT)',
  ),
);
await leer();
setInterval(pintar, 30000);
