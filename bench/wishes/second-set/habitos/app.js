const porId = (id) => document.getElementById(id);
const clave = (fecha) => fecha.toLocaleDateString('sv');
const mover = (fecha, dias) =>
  new Date(fecha.getFullYear(), fecha.getMonth(), fecha.getDate() + dias);

const lunesDe = (fecha) => mover(fecha, -((fecha.getDay() + 6) % 7));

let habitos = (await kivostrell.storage.get('habitos')).value ?? []; // { nombre, hechos: ['2026-03-04'] }
let lunes = lunesDe(new Date());

function racha({ hechos }) {
  let dia = new Date();
  if (!hechos.includes(clave(dia))) dia = mover(dia, -1);
  let dias = 0;
  while (hechos.includes(clave(dia))) {
    dias++;
    dia = mover(dia, -1);
  }
  return dias;
}

function guardar() {
  kivostrell.storage.set('habitos', habitos);
  pintar();
}

function casilla(habito, fecha) {
  const dia = clave(fecha);
  const hoy = clave(new Date());
  const boton = document.createElement('button');
  const nombre = fecha.toLocaleDateString('es', { weekday: 'short' });
  boton.innerHTML = `<small>${nombre}</small>${fecha.getDate()}`;
  boton.ariaLabel = `${habito.nombre}, ${fecha.toLocaleDateString('es', { weekday: 'long', day: 'numeric', month: 'long' })}`;
  boton.ariaPressed = String(habito.hechos.includes(dia));
  boton.classList.toggle('hoy', dia === hoy);
  boton.disabled = dia > hoy;
  boton.onclick = () => {
    const estaba = habito.hechos.includes(dia);
    habito.hechos = estaba ? habito.hechos.filter((uno) => uno !== dia) : [...habito.hechos, dia];
    guardar();
  };
  return boton;
}

function pintar() {
  const dias = Array.from({ length: 7 }, (_, i) => mover(lunes, i));
  const formato = new Intl.DateTimeFormat('es', { day: 'numeric', month: 'short' });
  porId('semana').textContent = `Del ${formato.format(dias[0])} al ${formato.format(dias[6])}`;
  porId('despues').disabled = clave(dias[6]) >= clave(new Date());
  porId('habitos').replaceChildren(
    ...habitos.map((habito) => {
      const bloque = document.createElement('section');
      bloque.className = 'habito';
      bloque.innerHTML =
        '<div class="titulo"><b></b><span></span><button>Quitar</button></div><div class="dias"></div>';
      bloque.querySelector('b').textContent = habito.nombre;
      const seguidos = racha(habito);
      bloque.querySelector('span').textContent =
        seguidos === 1 ? '1 día seguido' : `${seguidos} días seguidos`;
      bloque.querySelector('.titulo button').ariaLabel = `Quitar ${habito.nombre}`;
      bloque.querySelector('.titulo button').onclick = () => {
        if (!confirm(`¿Quitar «${habito.nombre}» y sus marcas?`)) return;
        habitos = habitos.filter((uno) => uno !== habito);
        guardar();
      };
      bloque.querySelector('.dias').append(...dias.map((fecha) => casilla(habito, fecha)));
      return bloque;
    }),
  );
  if (!habitos.length)
    porId('habitos').textContent = 'Añade el primer hábito y marca los días que lo cumplas.';
}

porId('antes').onclick = () => {
  lunes = mover(lunes, -7);
  pintar();
};
porId('despues').onclick = () => {
  lunes = mover(lunes, 7);
  pintar();
};
document.querySelector('form').onsubmit = (evento) => {
  evento.preventDefault();
  habitos.push({ nombre: evento.target.nombre.value.trim(), hechos: [] });
  evento.target.reset();
  guardar();
};

pintar();
