import { join } from 'node:path';
import { expect, test } from 'vitest';
import { resolveComponentOverlayFile } from './component-overlays.ts';

test('overlays map requests into declared components only', () => {
  const component = { id: 'assets', version: '0.3.6' };
  const folder = join('data', 'components', 'assets', '0.3.6');
  const withOverlay = (mount: string, source: string) => ({
    components: [{ ...component, overlay: { mount, source } }],
  });
  const asset_overlays = [{ component: 'assets', version: '0.3.6', from: 'app/', to: '/' }];
  const cases: [manifest: object, path: string, file: string | undefined][] = [
    [withOverlay('/', 'app/'), 'wasm/x.js', 'app/wasm/x.js'],
    [withOverlay('/', 'app/'), 'fonts/070', 'app/fonts/070'],
    [withOverlay('/web', 'app'), 'web/x.js', 'app/x.js'],
    [{ ...withOverlay('/', 'absent'), asset_overlays }, 'x.js', 'app/x.js'],
    [{ asset_overlays }, 'x.js', undefined],
    [withOverlay('/web', 'app'), 'webx/x.js', undefined],
    [withOverlay('web', 'app'), 'web/x.js', undefined],
    [withOverlay('/', 'app'), 'x.map', undefined],
    [withOverlay('/', 'app'), '../x.js', undefined],
    [withOverlay('/', 'app'), '__components/assets/x.js', undefined],
    [withOverlay('/', '../app'), 'x.js', undefined],
    [withOverlay('/', '.'), 'x.js', undefined],
    [{ components: [{ id: '..', version: '1', overlay: { source: 'app' } }] }, 'x.js', undefined],
  ];
  for (const [manifest, path, file] of cases) {
    const found = resolveComponentOverlayFile({
      path,
      manifest,
      userDataPath: 'data',
      contentTypes: { '.js': 'text/javascript' },
      fileExists: (candidate) => !candidate.includes('absent'),
    });
    expect(found?.filePath, JSON.stringify([manifest, path])).toBe(file && join(folder, file));
  }
});
