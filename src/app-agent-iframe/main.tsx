// Must be the first import: it declares the order of the CSS layers.
import '../styles.css';
import './styles.css';

import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { showPreferences } from '../store/ui/show-preferences.ts';
import { AppAgentPage } from './AppAgentPage.tsx';
import { connectToPanel } from './panel-link.ts';

connectToPanel();
showPreferences();

const root = document.getElementById('app-agent-root');
if (root) {
  createRoot(root).render(
    <StrictMode>
      <AppAgentPage />
    </StrictMode>,
  );
}
