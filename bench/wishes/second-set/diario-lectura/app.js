const semana = document.getElementById('semana');
const estante = document.getElementById('libros');
const { db } = kivostrell;

const diaDe = (fecha) => fecha.toLocaleDateString('sv');

async function crear() {
  await db.exec(
    'CREATE TABLE IF NOT EXISTS libros (id INTEGER PRIMARY KEY, titulo TEXT, paginas INTEGER)',
  );
  await db.exec(
    'CREATE TABLE IF NOT EXISTS notas (id INTEGER PRIMARY KEY, libro INTEGER, dia TEXT, pagina INTEGER)',
  );
}

function paginasPorDia(notas) {
  const leidas = {};
  const anterior = {};
  for (const { libro, dia, pagina } of notas) {
    const avance = pagina - (anterior[libro] ?? 0);
    leidas[dia] = (leidas[dia] ?? 0) + Math.max(avance, 0);
    anterior[libro] = pagina;
  }
  return leidas;
}

function pintarSemana(notas) {
  const leidas = paginasPorDia(notas);
  const dias = Array.from({ length: 7 }, (_, i) => {
    const fecha = new Date();
    fecha.setDate(fecha.getDate() - 6 + i);
    return {
      nombre: fecha.toLocaleDateString('es', { weekday: 'short' }),
      paginas: leidas[diaDe(fecha)] ?? 0,
    };
  });
  const total = dias.reduce((suma, { paginas }) => suma + paginas, 0);
  const maximo = Math.max(...dias.map(({ paginas }) => paginas), 1);
  document.getElementById('resumen').textContent = `${total} páginas en la última semana`;
  semana.innerHTML = dias
    .map(
      ({ nombre, paginas }) =>
        `<div>${paginas}<i style="height: ${(paginas / maximo) * 65}%"></i>${nombre}</div>`,
    )
    .join('');
}

function ficha(libro, pagina) {
  const article = document.createElement('article');
  const porcentaje = Math.floor((pagina / libro.paginas) * 100);
  article.innerHTML = `
    <h3></h3>
    <div>${pagina === libro.paginas ? 'Terminado' : `Página ${pagina} de ${libro.paginas}, ${porcentaje} %`}</div>
    <progress max="${libro.paginas}" value="${pagina}"></progress>
    <form><label>Voy por la página <input type="number" min="0" max="${libro.paginas}" required></label><button>Apuntar</button></form>`;
  article.querySelector('h3').textContent = libro.titulo;
  article.querySelector('progress').ariaLabel = libro.titulo;
  article.querySelector('input').ariaLabel = `Página de ${libro.titulo}`;
  article.querySelector('button').ariaLabel = `Apuntar página de ${libro.titulo}`;
  article.querySelector('form').onsubmit = async (evento) => {
    evento.preventDefault();
    const nueva = Number(article.querySelector('input').value);
    const valores = [libro.id, diaDe(new Date()), nueva];
    await db.exec('INSERT INTO notas (libro, dia, pagina) VALUES (?, ?, ?)', valores);
    pintar();
  };
  return article;
}

async function pintar() {
  const { rows: libros = [] } = await db.query('SELECT * FROM libros ORDER BY id DESC');
  const { rows: notas = [] } = await db.query('SELECT * FROM notas ORDER BY id');
  pintarSemana(notas);
  const ultima = (id) => notas.findLast(({ libro }) => libro === id)?.pagina ?? 0;
  estante.replaceChildren(...libros.map((libro) => ficha(libro, ultima(libro.id))));
}

document.getElementById('libro').onsubmit = async (evento) => {
  evento.preventDefault();
  const { titulo, paginas } = evento.target;
  await db.exec('INSERT INTO libros (titulo, paginas) VALUES (?, ?)', [
    titulo.value.trim(),
    Number(paginas.value),
  ]);
  evento.target.reset();
  pintar();
};

pintarSemana([]);
await crear();
await pintar();
