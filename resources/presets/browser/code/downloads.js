import { $, fromTemplate } from './dom.js';
import { t } from './texts.js';

const elements = new Map();

export function renderDownload({ downloadId, fileName, state, receivedBytes, totalBytes }) {
  const element = elements.get(downloadId) ?? addDownload(downloadId);
  const isRunning = state === 'running';
  element.dataset.state = state;
  element.style.setProperty('--progress', isRunning && totalBytes ? receivedBytes / totalBytes : 0);
  element.title = element.querySelector('strong').textContent = fileName;
  element.querySelector('.close').hidden = isRunning;

  const status = element.querySelector('small');
  status.ariaLive = isRunning ? 'off' : null;
  if (isRunning) {
    const total = totalBytes ? ` / ${formatSize(totalBytes)}` : '';
    status.textContent = formatSize(receivedBytes) + total;
  } else {
    setText(status, state);
  }

  const action = element.querySelector('.action');
  const { cancelDownload, showDownload } = kivostrell.browser;
  action.hidden = !isRunning && state !== 'completed';
  action.onclick = () => (isRunning ? cancelDownload : showDownload)(downloadId);
  setText(action, isRunning ? 'cancel' : 'showInFolder');
}

function addDownload(downloadId) {
  const element = fromTemplate('download');
  element.querySelector('.close').onclick = () => {
    element.remove();
    elements.delete(downloadId);
  };
  elements.set(downloadId, element);
  $('downloads').prepend(element);
  return element;
}

function setText(element, key) {
  element.dataset.text = key;
  element.textContent = t(key);
}

function formatSize(bytes) {
  return bytes < 1e6 ? `${Math.ceil(bytes / 1e3)} kB` : `${(bytes / 1e6).toFixed(1)} MB`;
}
