// Finds the local files and folders that a text names.
const root = '(?:~/|/Users/|/home/|/Volumes/|/private/|/tmp/|/var/|file:///|[A-Za-z]:[\\\\/])';
const quotes = '"\'“”‘’`';
const closers = '，。；：、,;:!?！？）)\\]】';
const quotedPath = new RegExp(`[${quotes}](${root}[^${quotes}\\n]+)[${quotes}]`, 'g');
const barePath = new RegExp(
  `(?<=^|[\\s（(\\[【])(${root}[^\\s${quotes}<>|]+)(?=$|[\\s${closers}])`,
  'g',
);
const surroundingMarks = new RegExp(`^[\\s${quotes}（(\\[【]+|[\\s${quotes}${closers}.]+$`, 'g');

/** They may end in punctuation, and need not exist. */
export const extractLocalPathCandidates = (text: string): string[] =>
  [...text.matchAll(quotedPath), ...text.matchAll(barePath)].map(([, path = '']) => path);

export const trimPathMarks = (path: string): string => path.replace(surroundingMarks, '');
