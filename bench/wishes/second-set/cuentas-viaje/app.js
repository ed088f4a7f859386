const $ = (id) => document.getElementById(id);
const euros = (centimos) =>
  (centimos / 100).toLocaleString('es-ES', { style: 'currency', currency: 'EUR' });

const viaje = (await kivostrell.storage.get('viaje')).value ?? { amigos: [], gastos: [] };

function saldos() {
  const saldo = Object.fromEntries(viaje.amigos.map((nombre) => [nombre, 0]));
  for (const { centimos, pagador, para } of viaje.gastos) {
    saldo[pagador] += centimos;
    const parte = Math.floor(centimos / para.length);
    const resto = centimos - parte * para.length;
    // Los céntimos que sobran se reparten de uno en uno.
    para.forEach((nombre, i) => {
      saldo[nombre] -= parte + (i < resto ? 1 : 0);
    });
  }
  return saldo;
}

function calculaPagos() {
  const lista = Object.entries(saldos()).map(([nombre, saldo]) => ({ nombre, saldo }));
  const pagos = [];
  while (true) {
    lista.sort((a, b) => a.saldo - b.saldo);
    const debe = lista[0];
    const recibe = lista.at(-1);
    if (!debe || debe.saldo === 0) return pagos;
    const centimos = Math.min(-debe.saldo, recibe.saldo);
    debe.saldo += centimos;
    recibe.saldo -= centimos;
    pagos.push(`${debe.nombre} le paga ${euros(centimos)} a ${recibe.nombre}`);
  }
}

function fila(texto, nota, alBorrar) {
  const li = document.createElement('li');
  const span = document.createElement('span');
  span.textContent = texto;
  li.append(span);
  if (nota) {
    const small = document.createElement('small');
    small.textContent = nota;
    span.append(small);
  }
  if (alBorrar) {
    const boton = document.createElement('button');
    boton.textContent = 'Borrar';
    boton.ariaLabel = `Borrar ${texto}`;
    boton.onclick = alBorrar;
    li.append(boton);
  }
  return li;
}

function pintaPagos() {
  const pagos = calculaPagos();
  const vacio = viaje.gastos.length ? 'Nadie debe nada.' : 'Aquí saldrá quién paga a quién.';
  $('pagos').replaceChildren(...(pagos.length ? pagos : [vacio]).map((texto) => fila(texto)));
}

function pintaGastos() {
  const total = viaje.gastos.reduce((suma, { centimos }) => suma + centimos, 0);
  $('total').textContent = total ? `: ${euros(total)}` : '';
  $('gastos').replaceChildren(
    ...viaje.gastos.map((gasto) => {
      const para = gasto.para.length === viaje.amigos.length ? 'todos' : gasto.para.join(', ');
      return fila(
        `${gasto.que}, ${euros(gasto.centimos)}`,
        `Pagó ${gasto.pagador}, para ${para}`,
        () => {
          viaje.gastos.splice(viaje.gastos.indexOf(gasto), 1);
          guarda();
          pintaGastos();
          pintaPagos();
        },
      );
    }),
  );
}

function pintaFormulario() {
  $('gasto').hidden = viaje.amigos.length < 2;
  $('gasto').pagador.replaceChildren(...viaje.amigos.map((nombre) => new Option(nombre)));
  $('para').replaceChildren(
    ...viaje.amigos.map((nombre) => {
      const label = document.createElement('label');
      const casilla = Object.assign(document.createElement('input'), {
        type: 'checkbox',
        value: nombre,
        defaultChecked: true,
      });
      label.append(casilla, nombre);
      return label;
    }),
  );
}

const guarda = () => kivostrell.storage.set('viaje', viaje);

$('amigo').onsubmit = (evento) => {
  evento.preventDefault();
  const campo = evento.target.nombre;
  const nombre = campo.value.trim();
  if (nombre && !viaje.amigos.includes(nombre)) viaje.amigos.push(nombre);
  campo.value = '';
  guarda();
  pintaFormulario();
  pintaGastos();
};

$('gasto').onsubmit = (evento) => {
  evento.preventDefault();
  const { que, euros: importe, pagador } = evento.target.elements;
  const para = [...$('para').querySelectorAll(':checked')].map(({ value }) => value);
  $('aviso').textContent = para.length ? '' : 'Marca al menos a una persona.';
  if (!para.length) return;
  const centimos = Math.round(Number(importe.value) * 100);
  viaje.gastos.push({ que: que.value.trim(), centimos, pagador: pagador.value, para });
  guarda();
  evento.target.reset();
  pintaGastos();
  pintaPagos();
};

pintaFormulario();
pintaGastos();
pintaPagos();
