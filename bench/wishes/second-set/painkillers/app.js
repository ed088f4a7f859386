const HOUR = 60 * 60 * 1000;
const GAP = 6 * HOUR;
const MOST = 3;
const byId = (id) => document.getElementById(id);

let doses = (await kivostrell.storage.get('doses')).value ?? []; // times, the newest first

function describe(time) {
  const date = new Date(time);
  const clock = date.toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit' });
  const day = (value) => new Date(value).toLocaleDateString('sv');
  if (day(time) === day(Date.now())) return `today at ${clock}`;
  if (day(time) === day(Date.now() + 24 * HOUR)) return `tomorrow at ${clock}`;
  if (day(time) === day(Date.now() - 24 * HOUR)) return `yesterday at ${clock}`;
  return `${date.toLocaleDateString('en-US', { month: 'short', day: 'numeric' })} at ${clock}`;
}

function nextAllowed() {
  if (doses.length === 0) return 0;
  const afterGap = doses[0] + GAP;
  const oldestOfThree = doses[MOST - 1];
  return oldestOfThree ? Math.max(afterGap, oldestOfThree + 24 * HOUR) : afterGap;
}

function draw() {
  const now = Date.now();
  const recent = doses.filter((time) => time > now - 24 * HOUR).length;
  const next = nextAllowed();
  const mustWait = next > now;
  byId('answer').textContent = mustWait ? `Next one ${describe(next)}` : 'You may take one now';
  byId('answer').classList.toggle('wait', mustWait);
  byId('count').textContent = `${recent} of ${MOST} in the last 24 hours`;
  byId('take').textContent = mustWait ? 'Too early' : 'I take one';
  byId('take').classList.toggle('early', mustWait);
  byId('taken').replaceChildren(
    ...doses.slice(0, 12).map((time) => {
      const item = document.createElement('li');
      const remove = document.createElement('button');
      remove.textContent = 'Remove';
      remove.setAttribute('aria-label', `Remove the one from ${describe(time)}`);
      remove.onclick = () => change(doses.filter((one) => one !== time));
      item.append(describe(time), remove);
      return item;
    }),
  );
}

async function change(list) {
  doses = list;
  draw();
  const reply = await kivostrell.storage.set('doses', doses);
  if (reply.__error) byId('count').textContent = `This could not be saved: ${reply.message}`;
}

byId('take').onclick = () => {
  const isEarly = nextAllowed() > Date.now();
  if (isEarly && !confirm("It's too early. Did you take one all the same?")) return;
  change([Date.now(), ...doses]);
};

setInterval(draw, 30 * 1000);
draw();
