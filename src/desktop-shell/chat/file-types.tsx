// What the chat shows of a file by its name and size.
import type { ReactNode } from 'react';
import { THEME_ACCENT_CSS_VAR } from '../../tokens/index.ts';

export interface FileTypeInfo {
  icon: ReactNode;
  color: string;
  label: string;
}

const page = 'M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V8zM14 3v5h5';

/** Lines on a grid of 24 units. */
const iconPaths = {
  pdf: `${page}M10 18v-6h2.2a1.8 1.8 0 0 1 0 3.6H10`,
  doc: `${page}M9 13h6M9 17h6`,
  image:
    'M5 4h14a2 2 0 0 1 2 2v12a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2zM10 9.5a1.5 1.5 0 1 1-3 0 1.5 1.5 0 0 1 3 0zM4 19l5.5-6 3.5 3.5 3-2.5 4.5 5',
  video: 'M5 6h8a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2zM15 10.5l6-3v9l-6-3',
  audio:
    'M9 17.5V6l10-2v11.5M9 17.5a2.5 2.5 0 1 1-5 0 2.5 2.5 0 0 1 5 0zM19 15.5a2.5 2.5 0 1 1-5 0 2.5 2.5 0 0 1 5 0z',
  code: 'M8.5 7l-5 5 5 5M15.5 7l5 5-5 5',
  archive: 'M4 4h16v5H4zM5 9v9a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V9M10 13h4',
  text: `${page}M9 11h2M9 14h6M9 17h6`,
  web: 'M21 12a9 9 0 1 1-18 0 9 9 0 0 1 18 0zM3 12h18M12 3c5 5 5 13 0 18M12 3c-5 5-5 13 0 18',
  spreadsheet: `${page}M9 13h6M9 17h6M12 11v8`,
  generic: page,
};

export const FILE_TYPE_COLORS = {
  pdf: '#E53E3E',
  doc: '#2B6CB0',
  spreadsheet: '#2F855A',
  presentation: '#C05621',
  text: '#718096',
  image: '#805AD5',
  video: '#D53F8C',
  audio: '#D69E2E',
  code: '#319795',
  web: '#DD6B20',
  archive: '#975A16',
  package: THEME_ACCENT_CSS_VAR,
  generic: '#A0AEC0',
};

type IconName = keyof typeof iconPaths;

const fileTypes: [extensions: string, IconName, color?: keyof typeof FILE_TYPE_COLORS][] = [
  ['pdf', 'pdf'],
  ['doc docx rtf', 'doc'],
  ['xls xlsx csv', 'spreadsheet'],
  ['ppt pptx', 'doc', 'presentation'],
  ['txt md log', 'text'],
  ['png jpg jpeg gif svg webp bmp ico', 'image'],
  ['mp4 mov avi mkv webm', 'video'],
  ['mp3 wav aac flac ogg', 'audio'],
  ['js ts tsx jsx py rb go rs c cpp h java swift kt sh bash zsh css scss less', 'code'],
  ['html htm xml json yaml yml toml', 'web'],
  ['zip rar 7z tar gz bz2', 'archive'],
  ['kivo', 'code', 'package'],
];
const typeByExtension = new Map(
  fileTypes.flatMap(([extensions, iconName, color = iconName]) =>
    extensions.split(' ').map((extension) => [extension, { iconName, color }] as const),
  ),
);

export function getFileTypeInfo(fileName: string): FileTypeInfo {
  const dot = fileName.lastIndexOf('.');
  const extension = dot > 0 ? fileName.slice(dot + 1).toLowerCase() : '';
  const { iconName, color } = typeByExtension.get(extension) ?? {
    iconName: 'generic' as const,
    color: 'generic' as const,
  };
  return {
    icon: <FileIcon name={iconName} />,
    color: FILE_TYPE_COLORS[color],
    label: extension.toUpperCase() || 'FILE',
  };
}

export function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 * 1024) return `${(bytes / 1024).toFixed(1)} KB`;
  return `${(bytes / 1024 / 1024).toFixed(1)} MB`;
}

function FileIcon({ name }: { name: IconName }) {
  return (
    <svg
      viewBox="0 0 24 24"
      width="20"
      height="20"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.6"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      <path d={iconPaths[name]} />
    </svg>
  );
}
