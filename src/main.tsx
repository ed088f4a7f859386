// Must be the first import: it declares the order of the CSS layers.
import './styles.css';

import { keepUndoInField } from '@kivostrell/ui';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { App } from './App.tsx';
import { installConsoleCapture } from './console-capture.ts';
import { desktopAPI } from './desktop-api.ts';
import { catchGlobalErrors, rootErrorHandlers } from './global-errors.ts';
import { migrateAppIdLocalStorage } from './store/migrations/former-app-ids.ts';
import { migrateLocalStorageKeys } from './store/migrations/former-keys.ts';
import { showPreferences } from './store/ui/show-preferences.ts';

// Stores that have already read their preferences got them from the former keys.
migrateLocalStorageKeys();
migrateAppIdLocalStorage();

globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__ = desktopAPI()?.mainChatIframePreload !== true;

void installConsoleCapture();
catchGlobalErrors();
keepUndoInField();
showPreferences();
if (import.meta.env.DEV) void import('./development-handles.ts');

const root = document.getElementById('root');
if (root) {
  createRoot(root, rootErrorHandlers).render(
    <StrictMode>
      <App />
    </StrictMode>,
  );
}
