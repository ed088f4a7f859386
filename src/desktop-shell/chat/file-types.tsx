// File icons, colours and labels by extension, and size formatting.
import {
  Archive,
  Code,
  File,
  FileSpreadsheet,
  FileText,
  FileType,
  Globe,
  Image,
  Music,
  Video,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { THEME_ACCENT_CSS_VAR } from '../../../contracts/theme/shell/index.ts';

interface FileTypeInfo {
  icon: ReactNode;
  color: string;
  label: string;
}

const icons = {
  pdf: FileType,
  doc: FileText,
  image: Image,
  video: Video,
  audio: Music,
  code: Code,
  archive: Archive,
  text: FileText,
  web: Globe,
  spreadsheet: FileSpreadsheet,
  generic: File,
};

/** A type's colour identifies it, so it is the same in every theme. */
const FILE_TYPE_COLORS = {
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

type IconName = keyof typeof icons;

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
  const TypeIcon = icons[iconName];
  return {
    icon: <TypeIcon className="size-5" />,
    color: FILE_TYPE_COLORS[color],
    label: extension.toUpperCase() || 'FILE',
  };
}

export function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 * 1024) return `${(bytes / 1024).toFixed(1)} KB`;
  return `${(bytes / 1024 / 1024).toFixed(1)} MB`;
}
