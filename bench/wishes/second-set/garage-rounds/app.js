const $ = (id) => document.getElementById(id);
const setup = $('setup');
let plan = []; // the phases that are still to come
let current = null;
let endsAt = 0;
let left = 0; // milliseconds, while paused
let ticker;

const read = () => ({
  work: Number($('work').value),
  rest: Number($('rest').value),
  rounds: Number($('rounds').value),
});

const clock = (seconds) => `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;

function makePlan({ work, rest, rounds }) {
  const phases = [];
  for (let round = 1; round <= rounds; round++) {
    phases.push({ name: 'Work', seconds: work, round });
    if (rest > 0 && round < rounds) phases.push({ name: 'Rest', seconds: rest, round });
  }
  return phases;
}

function showTotal() {
  const { work, rest, rounds } = read();
  $('total').textContent = clock(work * rounds + rest * Math.max(rounds - 1, 0));
}

function beep(pitch) {
  const audio = new AudioContext();
  const tone = audio.createOscillator();
  tone.frequency.value = pitch;
  tone.connect(audio.destination);
  tone.start();
  tone.stop(audio.currentTime + 0.25);
  tone.onended = () => audio.close();
}

function next() {
  current = plan.shift();
  if (!current) return finish();
  endsAt = Date.now() + current.seconds * 1000;
  document.body.className = current.name.toLowerCase();
  $('phase').textContent = current.name;
  $('round').textContent = `Round ${current.round} of ${$('rounds').value}`;
  beep(current.name === 'Work' ? 880 : 440);
  tick();
}

function tick() {
  const seconds = Math.ceil((endsAt - Date.now()) / 1000);
  if (seconds <= 0) next();
  else $('clock').textContent = seconds;
}

function finish() {
  clearInterval(ticker);
  document.body.className = '';
  $('phase').textContent = 'Done';
  $('clock').textContent = '✓';
  $('pause').hidden = true;
  $('stop').textContent = 'Back';
  beep(660);
}

setup.onsubmit = (event) => {
  event.preventDefault();
  kivostrell.storage.set('intervals', read());
  plan = makePlan(read());
  setup.hidden = true;
  $('running').hidden = false;
  $('pause').hidden = false;
  $('pause').textContent = 'Pause';
  $('stop').textContent = 'End';
  next();
  ticker = setInterval(tick, 100);
};

$('pause').onclick = () => {
  const isPaused = $('pause').textContent === 'Go on';
  if (isPaused) {
    endsAt = Date.now() + left;
    ticker = setInterval(tick, 100);
  } else {
    left = endsAt - Date.now();
    clearInterval(ticker);
  }
  $('pause').textContent = isPaused ? 'Pause' : 'Go on';
};

$('stop').onclick = () => {
  clearInterval(ticker);
  document.body.className = '';
  $('running').hidden = true;
  setup.hidden = false;
};

setup.oninput = showTotal;
showTotal();
const { value } = await kivostrell.storage.get('intervals');
for (const [name, number] of Object.entries(value ?? {})) $(name).value = number;
showTotal();
