import { createTable, deleteNote, findNotes, loadNote, saveNote } from './notes.js';
import { setLocale, t } from './texts.js';
import { answerTools } from './tools.js';

const $ = (id) => document.getElementById(id);

let listed = [];
let note;
let isDirty = false;
let isPreviewing = false;
let queue = Promise.resolve();
let toastTimer;

/** Runs actions one at a time, each after saving the open note, so that none of them loses text. */
function act(action) {
  queue = queue
    .then(async () => {
      await saveIfDirty();
      await action?.();
      listed = await findNotes($('search').value);
      render();
    })
    .catch((error) => showToast(`${t('failed')} ${error.message}`, t('retry'), action));
}

async function saveIfDirty() {
  while (isDirty) {
    const { body } = note;
    await saveNote(note);
    // The user may have typed on in the meantime.
    isDirty = note.body !== body;
  }
}

async function show(next) {
  await saveIfDirty();
  const previous = note;
  note = next;
  isPreviewing &&= Boolean(note?.body);
  $('editor').value = note?.body ?? '';
  $('editor').setSelectionRange(0, 0);
  render();
  if (previous && previous.id !== note?.id && !previous.body.trim()) await deleteNote(previous.id);
}

async function showNewest() {
  const [newest] = await findNotes('');
  await show(newest && (await loadNote(newest.id)));
}

async function addNote() {
  const added = { id: crypto.randomUUID(), body: '', editedAt: Date.now() };
  await saveNote(added);
  $('search').value = '';
  await show(added);
  $('editor').focus();
}

async function removeNote() {
  const removed = note;
  if (!removed) return;
  await deleteNote(removed.id);
  await showNewest();
  if (!removed.body.trim()) return;
  showToast(t('deleted'), t('undo'), async () => {
    await saveNote(removed);
    await show(removed);
  });
  toastTimer = setTimeout(hideToast, 10_000);
}

function showToast(text, label, action) {
  clearTimeout(toastTimer);
  $('toast').hidden = false;
  $('toast-text').textContent = text;
  $('toast-action').textContent = label;
  $('toast-action').onclick = () => {
    hideToast();
    act(action);
  };
}

function hideToast() {
  $('toast').hidden = true;
}

function render() {
  const focusedId = document.activeElement.dataset.id;
  $('list').replaceChildren(...listed.map(renderRow));
  if (focusedId) $('list').querySelector(`[data-id="${focusedId}"]`)?.focus();
  $('no-matches').hidden = listed.length > 0 || !$('search').value.trim();
  $('empty').hidden = Boolean(note);
  $('note').hidden = !note;
  if (!note) return;

  $('write').ariaPressed = !isPreviewing;
  $('read').ariaPressed = isPreviewing;
  $('editor').hidden = isPreviewing;
  $('preview').hidden = !isPreviewing;
  $('edited').textContent = formatDate(note.editedAt, { dateStyle: 'medium', timeStyle: 'short' });
  if (!isPreviewing) return;
  $('preview').innerHTML = DOMPurify.sanitize(marked.parse(note.body, { breaks: true }), {
    FORBID_TAGS: ['style', 'form'],
    FORBID_ATTR: ['id', 'style'],
  });
  for (const link of $('preview').querySelectorAll('a')) link.target = '_blank';
}

function renderRow({ id, start, editedAt }) {
  const [title, ...rest] = start.split('\n').map(withoutMarkdown).filter(Boolean);
  const isToday = new Date(editedAt).toDateString() === new Date().toDateString();
  const format = isToday ? { timeStyle: 'short' } : { month: 'short', day: 'numeric' };
  const button = element('button');
  button.dataset.id = id;
  button.ariaCurrent = id === note?.id;
  button.append(
    element('strong', title ?? t('untitled')),
    element('time', formatDate(editedAt, format)),
    element('span', rest.join(' · ')),
  );
  const row = element('li');
  row.append(button);
  return row;
}

const element = (tag, textContent) => Object.assign(document.createElement(tag), { textContent });
const formatDate = (time, format) =>
  new Date(time).toLocaleString(document.documentElement.lang, format);
const withoutMarkdown = (line) => line.replace(/^[\s#>*+-]*(\[[ x]\])?|[*`~]/g, '').trim();

function setPreviewing(value) {
  isPreviewing = value;
  render();
  $(value ? 'preview' : 'editor').focus();
}

$('editor').oninput = () => {
  Object.assign(note, { body: $('editor').value, editedAt: Date.now() });
  isDirty = true;
  act();
};
$('search').oninput = () => act();
$('add').onclick = () => act(addNote);
$('add-first').onclick = () => act(addNote);
$('delete').onclick = () => act(removeNote);
$('write').onclick = () => setPreviewing(false);
$('read').onclick = () => setPreviewing(true);
$('list').onclick = ({ target }) => {
  const id = target.closest('button')?.dataset.id;
  if (id && id !== note?.id) act(async () => show(await loadNote(id)));
};
$('list').onkeydown = (event) => {
  const row = event.target.closest('li');
  const next = { ArrowDown: row?.nextElementSibling, ArrowUp: row?.previousElementSibling };
  const button = next[event.key]?.firstChild;
  if (!button) return;
  event.preventDefault();
  button.focus();
  button.click();
};
addEventListener('kivostrell:locale', ({ detail }) => {
  setLocale(detail);
  act();
});
// The note that the user has open stays open.
answerTools(() => act(() => note ?? showNewest()));

// Queued before any await, so that no event can query the table before it exists.
act(async () => {
  setLocale(await kivostrell.system.getLocale());
  await createTable();
  await showNewest();
});
