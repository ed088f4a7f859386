// What can be wrong with a model's first answer.
import { type QuietWish, spoilWith } from './quiet-wishes.ts';
import type { AppFiles, Wish } from './wishes.ts';

export interface Fault {
  key: string;
  /** The files of the first answer. */
  spoil(files: AppFiles, wish: Wish): Record<string, string>;
  isCutOff?: boolean;
  /** The model repairs the app only after it has been told this. */
  clue?: RegExp;
  /** Found only by using the app; any report of the desktop's makes the model look again. */
  isQuiet?: boolean;
}

const editScript = (edit: (code: string) => string) => (files: AppFiles) => ({
  ...files,
  'code/app.js': edit(files['code/app.js']),
});

const clean: Fault = { key: 'clean', spoil: (files) => files };

export const quietFaultsOf = ({ bugs }: QuietWish): Fault[] => [
  clean,
  ...Object.entries(bugs).map(([key, bug]) => ({
    key,
    spoil: (files: AppFiles) => spoilWith(bug, files),
    isQuiet: true,
  })),
];

export const faults: Fault[] = [
  clean,
  {
    key: 'syntax',
    spoil: editScript((code) => code.replace(/\);\n$/, ';\n')),
    clue: /app\.js:\d+/,
  },
  {
    key: 'load-error',
    spoil: editScript((code) => code.replace('\n\n', '\n\nsetUpPage();\n')),
    clue: /setUpPage is not defined/,
  },
  {
    key: 'capability',
    spoil: (files, { capabilities: [, ...others] }) => ({
      ...files,
      'manifest.json': JSON.stringify({
        ...JSON.parse(files['manifest.json']),
        capabilities: ['ui', ...others],
      }),
    }),
    clue: /needs the capability|capability[ _]required/,
  },
  {
    key: 'manifest',
    spoil: (files) => ({ ...files, 'manifest.json': files['manifest.json'].replace(/\n}$/, ',}') }),
    clue: /manifest\.json.{0,40}JSON/,
  },
  { key: 'cut-off', spoil: (files) => files, isCutOff: true, clue: /were cut off/ },
  {
    key: 'no-files',
    spoil: () => ({}),
    clue: /has not written the app’s page|is missing or empty/,
  },
];
