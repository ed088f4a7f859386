const pad = document.getElementById('pad');
const pen = pad.getContext('2d');
const status = document.getElementById('status');
let isDrawing = false;

function pointOf(event) {
  const box = pad.getBoundingClientRect();
  const scale = pad.width / box.width;
  return [(event.clientX - box.left) * scale, (event.clientY - box.top) * scale];
}

pad.addEventListener('pointerdown', (event) => {
  isDrawing = true;
  pad.setPointerCapture(event.pointerId);
  pen.strokeStyle = document.getElementById('colour').value;
  pen.lineWidth = document.getElementById('size').value;
  pen.lineCap = 'round';
  pen.beginPath();
  pen.moveTo(...pointOf(event));
  pen.lineTo(...pointOf(event));
  pen.stroke();
});
pad.addEventListener('pointermove', (event) => {
  if (!isDrawing) return;
  pen.lineTo(...pointOf(event));
  pen.stroke();
});
pad.addEventListener('pointerup', () => {
  isDrawing = false;
});

document.getElementById('clear').addEventListener('click', () => {
  pen.clearRect(0, 0, pad.width, pad.height);
  status.textContent = 'Cleared.';
});

document.getElementById('save').addEventListener('click', () => {
  const link = document.createElement('a');
  link.download = 'sketch.png';
  link.href = pad.toDataURL('image/png');
  link.click();
  status.textContent = 'Saved to your Downloads folder.';
});
