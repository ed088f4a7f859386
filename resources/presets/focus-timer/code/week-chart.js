// `Chart` comes from the shared library that the manifest names.
import { t } from './texts.js';

let chart;

export function drawWeek(canvas, days) {
  // A visitor of a shared app gets no shared libraries.
  canvas.parentElement.hidden = !window.Chart;
  if (!window.Chart) return;
  const locale = document.documentElement.lang;
  const labels = days.map(({ date }) => date.toLocaleDateString(locale, { weekday: 'short' }));
  const data = days.map(({ minutes }) => minutes);
  const withUnit = (minutes) => `${minutes} ${t('minutes')}`;
  canvas.ariaLabel = labels.map((label, index) => `${label}: ${withUnit(data[index])}`).join(', ');

  // A canvas cannot use CSS variables, so the stylesheet hands the colours over in properties.
  const { color, accentColor, outlineColor, fontFamily } = getComputedStyle(canvas);
  const axis = { border: { display: false }, ticks: { color, font: { family: fontFamily } } };
  chart?.destroy();
  chart = new Chart(canvas, {
    type: 'bar',
    data: {
      labels,
      datasets: [{ data, backgroundColor: accentColor, borderRadius: 5, maxBarThickness: 26 }],
    },
    options: {
      animation: false,
      maintainAspectRatio: false,
      plugins: {
        legend: { display: false },
        tooltip: { displayColors: false, callbacks: { label: ({ raw }) => withUnit(raw) } },
      },
      scales: {
        x: { ...axis, grid: { display: false } },
        y: {
          ...axis,
          suggestedMax: 60,
          grid: { color: outlineColor, drawTicks: false },
          ticks: { ...axis.ticks, maxTicksLimit: 5, padding: 8 },
        },
      },
    },
  });
}
