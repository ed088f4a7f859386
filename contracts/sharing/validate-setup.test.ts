import { expect, test } from 'vitest';
import type { KivoAppSetup } from './setup.ts';
import { validatePackageSetup } from './validate-setup.ts';

const share_profile = {};

test.each<[KivoAppSetup, string, string[]]>([
  [{ config_fields: [] }, '{{CITY}}', ['SETUP_V2_REQUIRED']],
  [{ app_mode: 'ready', share_profile, config_fields: [{ key: 'DAY' }] }, '{{DAY}} {{city}}', []],
  [{ share_profile }, '{{CITY}} {{CITY}}', ['MISSING_APP_MODE', 'UNMATCHED_PLACEHOLDER']],
  [
    { app_mode: 'ready', install_contract: { mode: 'template' } },
    '',
    ['MISSING_SHARE_PROFILE', 'MODE_MISMATCH'],
  ],
  [
    { app_mode: 'template', share_profile, ai_tasks: [{ id: 'a', html_marker: 'b' }] },
    '',
    ['MISSING_SLOTS', 'UNDECLARED_SLOT'],
  ],
  [
    {
      app_mode: 'template',
      share_profile,
      install_contract: { mode: 'template', slots: [{ id: 'b' }] },
    },
    '',
    ['MISSING_AI_TASKS', 'MISSING_IMMUTABLE_SEGMENTS'],
  ],
])('the setup %j with the page "%s" lacks %j', (setup, html, codes) => {
  expect(validatePackageSetup(setup, html).map((text) => /^\[(\w+)\]/.exec(text)?.[1])).toEqual(
    codes,
  );
});
