// Five requests, the app that a model writes for each, and how a user would tell that it works.
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { type OpenDesktop, waitFor } from '../../testing/desktop-driver.ts';
import { enter, press, until, untilInked } from './use-page.ts';

export interface Wish {
  /** Its folder in `apps/`. */
  key: string;
  name: string;
  request: string;
  /** The first is the one that a faulty answer forgets. */
  capabilities: [string, ...string[]];
  libraries?: string[];
  /** Rejects unless the app does what was asked. */
  use(page: Page, desktop: OpenDesktop): Promise<unknown>;
}

/** Stands for the address of the local API, in the request and in the app. */
export const HUB_ADDRESS = 'HUB_ADDRESS';

export const wishes: Wish[] = [
  {
    key: 'table',
    name: 'Data Table',
    request: 'Make a data table that imports a CSV file and lets me filter its rows',
    capabilities: ['filesystem', 'database'],
    libraries: ['papaparse'],
    async use(page, desktop) {
      const file = join(desktop.home, 'people.csv');
      writeFileSync(file, 'name,city\n"Lee, Ann",Oslo\nBo,Rome\n');
      await desktop.answer('open-dialog', [file]);
      await enter(page, 'Filter rows', '');
      await press(page, 'Import CSV');
      await page.getByRole('cell', { name: 'Rome' }).waitFor();
      await enter(page, 'Filter rows', 'oslo');
      await page.getByRole('cell', { name: 'Rome' }).waitFor({ state: 'detached' });
      await page.getByRole('cell', { name: 'Lee, Ann' }).waitFor();
    },
  },
  {
    key: 'game',
    name: 'Star Catcher',
    request: 'Make a game in which I catch falling stars, and keep my best score',
    capabilities: ['storage'],
    async use(page) {
      await page.locator('#veil:visible #play, :has(> #veil[hidden]) #restart').click();
      await untilInked(page, 'sky');
      await until(page, "Number(document.getElementById('best').textContent) > 0");
    },
  },
  {
    key: 'dashboard',
    name: '开支看板',
    request: '做一个开支看板，用图表显示每个类别和每天花了多少钱',
    capabilities: ['database'],
    libraries: ['chart.js'],
    async use(page) {
      await enter(page, '类别', '午饭');
      await enter(page, '金额', '42');
      await press(page, '保存');
      await page.getByText('共 42 元').waitFor();
      await untilInked(page, 'bars');
    },
  },
  {
    key: 'letter',
    name: 'Letter Pad',
    request: 'Make a pad for writing a letter, which I can copy or save as a text file',
    capabilities: ['clipboard', 'storage'],
    async use(page, { home, program }) {
      const folder = join(home, 'Downloads');
      mkdirSync(folder, { recursive: true });
      const litter = readdirSync(folder);
      if (litter.length > 0) throw new Error(`the user's downloads hold ${litter}`);
      await enter(page, 'Your letter', 'Dear Bo');
      await press(page, 'Save as file');
      const isLetter = (name: string) =>
        name === 'letter.txt' && readFileSync(join(folder, name), 'utf8') === 'Dear Bo';
      await waitFor(program, () => readdirSync(folder).some(isLetter), 'the saved letter');
      rmSync(folder, { recursive: true });
      await press(page, 'Copy');
      await page.getByText('Copied.').waitFor();
    },
  },
  {
    key: 'lamps',
    name: 'Lamps',
    request: `Make switches for my lamps. GET ${HUB_ADDRESS}/lamps lists them, and PUT sets one`,
    capabilities: ['local_network', 'network'],
    async use(page) {
      const desk = page.getByRole('button', { name: 'Desk' });
      const wasOn = (await desk.innerText()).endsWith('on');
      await desk.click();
      await page.getByRole('button', { name: `Desk: ${wasOn ? 'off' : 'on'}` }).waitFor();
    },
  },
];

export type AppFiles = Record<string, string> & Record<'manifest.json' | 'code/app.js', string>;

/** The script comes last, so an answer that is cut off leaves a page that looks complete. */
export function filesOf(wish: Wish, appId: string, hubAddress: string): AppFiles {
  const read = (path: string) => readFileSync(new URL(`apps/${path}`, import.meta.url), 'utf8');
  const manifest = {
    schema_version: 2,
    id: appId,
    version: '1.0.0',
    name: wish.name,
    color: '#0F766E',
    entry: 'index.html',
    icon: { svg: 'icons/icon.svg' },
    capabilities: ['ui', ...wish.capabilities],
    shared_libs: wish.libraries,
  };
  return {
    'journeys.json': read(`${wish.key}/journeys.json`),
    'manifest.json': JSON.stringify(manifest, null, 2),
    'handlers.json': '{ "format_version": 2, "tools": [] }',
    'icons/icon.svg': '<circle cx="12" cy="12" r="7" fill="#FFFFFF" />',
    'index.html': read(`${wish.key}/index.html`),
    'code/app.css': read('app.css'),
    'code/helpers.js': read('helpers.js'),
    'code/app.js': read(`${wish.key}/app.js`).replace(HUB_ADDRESS, hubAddress),
  };
}
