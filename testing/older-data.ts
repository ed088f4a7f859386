// The data of an older version, with one app in each layout that was ever used.
import { join } from 'node:path';
import { writeFiles } from './sample-package.ts';

const kivoJson = (id: string, name: string) =>
  JSON.stringify({ id, version: '1.0.0', name: { en: name } });

/** Writes the former brand's folders into `home`, beside a user data folder that lies there too. */
export function writeOlderData(home: string): void {
  writeFiles(join(home, 'QuarnStrell'), {
    'apps/app.local.quarnpad/index.html':
      '<h1>Notepad</h1><script src="code/quarnpad.js"></script><script type=module src=./app.js></script>',
    'apps/app.local.quarnpad/app.js': 'import "./js/quarn-util.js";',
    'apps/app.local.quarnpad/js/quarn-util.js': '',
    'apps/app.local.quarnpad/code/quarnpad.js': 'document.title = typeof window.quarnstrell',
    'apps/app.local.quarnpad/kivo.json': kivoJson('app.local.quarnpad', 'Notepad'),
    'apps/app.local.quarnpad/session.json': '{"messages":[]}',
    'apps/app.local.quarnpad/share-storage.db': 'visitors',
    'apps/app.local.quarnpad/notes.jsonl': 'quarnstrell',
    'apps/only-main/main/index.html': 'stable',
    'apps/only-main/main/manifest.json': JSON.stringify({ entries: [{ path: 'quarnpad.txt' }] }),
    'apps/only-main/main/quarnpad.txt': 'quarnstrell',
    'apps/only-main/branch/stale.txt': 'stale',
    'apps/only-branch/branch/index.html': 'draft',
    'apps/only-branch/branch/kivo.json': kivoJson('only-branch', 'Sketch'),
    'kivoagent/apps/from-agent/index.html': 'by the agent',
    'kivoagent/apps/from-agent/kivo.json': kivoJson('from-agent', 'Timer'),
    'kivoagent/apps/only-main/index.html': 'outdated',
    'app-data/app_local_quarnpad/files/note.txt': 'first note',
    'kivoagent/GPUCache/data': 'cache',
  });
  writeFiles(home, {
    '.quarnstrell/both.txt': 'newer',
    '.quarnstrell/app-data/app.local.quarnpad/secrets/token.v2.json': 'encrypted',
    '.quarnvelk/both.txt': 'older',
  });
}
