// The authoring chat's transcript with every row and card: `npx vite testing/transcript`.
// `?light` selects the light theme, `?empty` leaves the samples out.
import '../../sdk-iframe/page/styles.css';

import { createRoot } from 'react-dom/client';
import { applyPreferences, DEFAULT_PREFERENCES } from '../../contracts/preferences.ts';
import type { CardAction } from '../../sdk-iframe/page/transcript/cards/card-actions.ts';
import { TranscriptStore } from '../../sdk-iframe/page/transcript/store/transcript-store.ts';
import { NO_PROGRESS, TranscriptRenderer } from '../../sdk-iframe/page/transcript/view/renderer.ts';
import { Transcript } from '../../sdk-iframe/page/transcript/view/Transcript.tsx';
import { addSamples } from './samples.ts';

const renderer = new TranscriptRenderer();
const store = new TranscriptStore();
const handles = {
  store,
  actions: [] as CardAction[],
  progress: { ...NO_PROGRESS, runId: 'run-2' as string | null },
  render() {
    const { devMode, devEvents } = store.state;
    renderer.render(store.getMessages(), { devMode, devEvents, progress: handles.progress });
  },
};

declare global {
  /** For tests and benchmarks. */
  var gallery: typeof handles;
}
globalThis.gallery = handles;

const query = new URLSearchParams(location.search);
applyPreferences({ ...DEFAULT_PREFERENCES, themeMode: query.has('light') ? 'light' : 'dark' });
if (!query.has('empty')) addSamples(store);
handles.render();

createRoot(document.getElementById('root') as HTMLElement).render(
  <main className="flex h-full flex-col">
    <h1 className="sr-only">Transcript</h1>
    <Transcript renderer={renderer} onAction={(action) => handles.actions.push(action)} />
  </main>,
);
