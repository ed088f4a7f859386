// Reports the shell's unhandled errors to the main process.
import type { RootOptions } from 'react-dom/client';
import { SHELL_APP_ID } from '../contracts/engine/vocabulary.ts';
import { messageOf } from '../contracts/message-of.ts';
import { desktopAPI } from './desktop-api.ts';
import { logRuntimeError } from './log-client.ts';

const noise: { pattern: RegExp; category: string }[] = [
  {
    pattern: /failed to fetch dynamically imported module: https?:\/\/localhost:51\d\d\/src\//i,
    category: 'development_noise',
  },
  {
    pattern: /(?:clipboard|writeText).{0,200}permission denied/i,
    category: 'user_action',
  },
];

function classifyChromeError(message: string) {
  const known = noise.find(({ pattern }) => pattern.test(message));
  return known
    ? { skip: true, category: known.category, severity: 'info' as const }
    : { skip: false, category: 'desktop_runtime', severity: 'error' as const };
}

function trackChromeError(type: string, fullMessage: string): void {
  const message = fullMessage.slice(0, 200);
  const { skip, category, severity } = classifyChromeError(message);
  if (skip) return;
  try {
    desktopAPI()
      ?.trackEvent?.('error_runtime', { type, message, category, severity })
      .catch(() => {});
  } catch {
    // Reporting an error must never raise another one.
  }
  const url = `kivostrell://desktop-shell/${type}`;
  logRuntimeError(SHELL_APP_ID, { kind: 'js_error', message, url, category, severity });
}

export function catchGlobalErrors(): void {
  window.addEventListener('error', (event) => {
    console.error('[global] Uncaught error:', event.error ?? event.message);
    trackChromeError('uncaught_error', event.error?.message ?? event.message ?? '');
  });
  window.addEventListener('unhandledrejection', ({ reason }) => {
    console.error('[global] Unhandled rejection:', reason);
    trackChromeError('unhandled_rejection', messageOf(reason ?? ''));
  });
}

export const rootErrorHandlers: RootOptions = {
  onUncaughtError(error, { componentStack }) {
    console.error('[global] View error:', error, componentStack);
    trackChromeError('view_uncaught', messageOf(error));
  },
  onCaughtError(error, { componentStack }) {
    console.warn('[global] View error, contained:', messageOf(error), componentStack);
    trackChromeError('view_boundary', messageOf(error));
  },
  onRecoverableError(error) {
    console.warn('[global] View error, recovered:', error);
    trackChromeError('view_recoverable', messageOf(error));
  },
};
