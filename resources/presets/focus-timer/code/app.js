import { setLocale, t } from './texts.js';
import {
  finish,
  initialTimer,
  isIdle,
  lastSevenDays,
  lengthMs,
  remainingMs,
  reset,
  toggle,
} from './timer.js';
import { drawWeek } from './week-chart.js';

const $ = (id) => document.getElementById(id);
const modeButtons = document.querySelectorAll('[data-mode]');

let timer;
/** The text that announces the session which has just ended. */
let doneText;
let nextTick;

/** The bridge reports a failure as a value. Returns whether the call succeeded. */
function check(reply) {
  $('error').hidden = !reply.__error;
  if (reply.__error) $('error').textContent = `${t('failed')} ${reply.message}`;
  return !reply.__error;
}

function update(next, announcement) {
  timer = next;
  doneText = announcement;
  render();
  kivostrell.storage.set('timer', timer).then(check);
}

function tick() {
  clearTimeout(nextTick);
  const leftMs = remainingMs(timer);
  const seconds = Math.ceil(leftMs / 1000);
  const parts = [Math.floor(seconds / 60), seconds % 60];
  $('clock').textContent = parts.map((part) => String(part).padStart(2, '0')).join(':');
  $('ring').style.strokeDashoffset = 1 - leftMs / lengthMs(timer);
  if (timer.endsAt === null) return;
  nextTick = leftMs > 0 ? setTimeout(tick, leftMs % 1000 || 1000) : setTimeout(endSession);
}

function endSession() {
  const announcement = timer.mode === 'focus' ? 'focusDone' : 'breakDone';
  // A session that ended long ago, while the app was closed, is no news.
  const isRecent = Date.now() - timer.endsAt < 5 * 60_000;
  if (isRecent) kivostrell.notification.show({ title: t('title'), body: t(announcement) });
  update(finish(timer), announcement);
}

function statusText() {
  if (isIdle(timer)) return t(doneText ?? 'ready');
  if (timer.endsAt === null) return t('paused');
  const locale = document.documentElement.lang;
  return `${t('until')} ${new Date(timer.endsAt).toLocaleTimeString(locale, { timeStyle: 'short' })}`;
}

function render() {
  document.body.classList.toggle('on-break', timer.mode !== 'focus');
  for (const button of modeButtons) button.ariaPressed = button.dataset.mode === timer.mode;
  $('toggle').textContent = t(timer.endsAt ? 'pause' : isIdle(timer) ? 'start' : 'resume');
  $('status').textContent = statusText();
  $('reset').disabled = isIdle(timer);
  $('minutes').disabled = !isIdle(timer);
  $('minutes').value = timer.minutes[timer.mode];

  const days = lastSevenDays(timer);
  $('minutes-today').textContent = days.at(-1).minutes;
  $('sessions-today').textContent = days.at(-1).sessions;
  $('minutes-week').textContent = days.reduce((sum, { minutes }) => sum + minutes, 0);
  drawWeek($('chart'), days);
  tick();
}

function listen() {
  $('toggle').onclick = () => update(toggle(timer));
  $('reset').onclick = () => update(reset(timer));
  $('minutes').onchange = () => {
    const entered = Math.round($('minutes').valueAsNumber) || timer.minutes[timer.mode];
    const minutes = { ...timer.minutes, [timer.mode]: Math.min(Math.max(entered, 1), 180) };
    update({ ...timer, minutes });
  };
  for (const button of modeButtons) {
    const { mode } = button.dataset;
    button.onclick = () => mode === timer.mode || update(reset(timer, mode));
  }
  addEventListener('kivostrell:locale', ({ detail }) => {
    setLocale(detail);
    render();
  });
  // The desktop switches the theme with a class on the root element.
  new MutationObserver(render).observe(document.documentElement, { attributeFilter: ['class'] });
  document.addEventListener('visibilitychange', render);
}

setLocale(await kivostrell.system.getLocale());
const stored = await kivostrell.storage.get('timer');
// Without the stored history, the first save would overwrite it.
if (check(stored)) {
  timer = { ...initialTimer, ...stored.value };
  listen();
  render();
}
