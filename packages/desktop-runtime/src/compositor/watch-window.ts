import type { Notice } from './commands.ts';

/**
 * Reports the window's size, its focus and the system's colour scheme, now and whenever they change.
 * Runs in the compositor.
 */
export function watchWindow(stage: HTMLElement, notify: (notice: Notice) => void): void {
  const root = document.documentElement;
  // The system's window buttons overlay the page only when there is no native title bar.
  const isUnframed = matchMedia('(display-mode: unframed)').matches;
  root.classList.toggle('unframed', isUnframed);
  const reportSize = () => {
    const { clientWidth: width, clientHeight: height } = stage;
    const hasStrip = root.classList.contains('has-strip');
    const buttons = { x: width - 100, y: 0, width: 100, height: 28 };
    notify({
      type: 'resized',
      width,
      height,
      buttons: isUnframed && !hasStrip ? buttons : undefined,
    });
  };
  new ResizeObserver(reportSize).observe(stage);
  // A page gets no resize event when its window is moved or minimised.
  document.addEventListener('visibilitychange', reportSize);
  let corner = '';
  setInterval(() => {
    const now = `${screenX} ${screenY}`;
    if (corner && now !== corner) reportSize();
    corner = now;
  }, 1000);

  const reportFocus = () => notify({ type: 'focus', isFocused: document.hasFocus() });
  addEventListener('focus', reportFocus);
  addEventListener('blur', reportFocus);
  reportFocus();

  const darkMode = matchMedia('(prefers-color-scheme: dark)');
  const reportTheme = () =>
    notify({ type: 'system-theme', mode: darkMode.matches ? 'dark' : 'light' });
  darkMode.addEventListener('change', reportTheme);
  reportTheme();
}
