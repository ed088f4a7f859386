// First of all: it sets the order in which the style sheets of all parts count.
import './styles.css';

import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { App } from './App.tsx';
import { installConsoleCapture } from './console-capture.ts';
import { catchGlobalErrors, rootErrorHandlers } from './global-errors.ts';

// The main chat is drawn by this page itself; a page of its own for it isn't built yet.
globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__ = true;

void installConsoleCapture();
catchGlobalErrors();
if (import.meta.env.DEV) void import('./development-handles.ts');

const root = document.getElementById('root');
if (root) {
  createRoot(root, rootErrorHandlers).render(
    <StrictMode>
      <App />
    </StrictMode>,
  );
}
