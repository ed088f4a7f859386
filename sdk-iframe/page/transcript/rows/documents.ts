// Recognizes long or structured agent output, which is folded into one row.
import { summarizeInline } from '../../../../contracts/authoring/redact.ts';
import { t } from '../../texts/catalog.ts';

export interface DocumentSummary {
  title: string;
  detail: string;
  iconName: string;
  content: string;
}

const maxTitleLength = 42;
const commandHeading = /^#{1,4}[ \t]*COMMAND[ \t]+(\d+)[ \t]*:[ \t]*`?([^`\r\n]*)/im;
const treeLine = /^[ \t]*([├└│]|[|`+-]{0,2}[-─]{2,}[ \t]*\S)/m;

export function cliDocumentLikeText(text: string): DocumentSummary | undefined {
  const content = text.trim();
  const size = measure(content);
  const { lines, characters, fences } = size;
  const describe = (title: string, iconName: string, detail = documentSizeLabel(content)) => ({
    title,
    detail,
    iconName,
    content,
  });

  const [, number, command = ''] = commandHeading.exec(content) ?? [];
  if (number && (characters > 180 || lines >= 5 || fences >= 2)) {
    const title = t('transcript.commandOutput', { number });
    return describe(title, 'terminal', summarizeInline(command, 96));
  }
  if ((characters > 260 || lines >= 8 || fences >= 2) && looksLikeJson(content)) {
    return describe(jsonTitle(content), 'braces');
  }
  const headings = count(content, /^[ \t]*#{1,4}[ \t]+\S/gm);
  if (looksLikeReport(content, headings)) {
    const sections = headings > 0 ? `${t('transcript.sections', { count: headings })} · ` : '';
    return describe(reportTitle(content), 'document', sections + documentSizeLabel(content));
  }
  if ((lines >= 6 || characters > 360) && treeLine.test(content)) {
    return describe(t('transcript.fileTree'), 'file-tree');
  }
  if (fences >= 2 && !isEmptyCodeFence(content)) return describe(codeTitle(content), 'code');
  return isLong(size) ? describeLongText(content) : undefined;
}

/** Describes a text that fits no class, if it is still too much for a bubble. */
export function describeUnclassified(text: string): DocumentSummary | undefined {
  const size = measure(text);
  return isLong(size) || size.fences >= 2 ? describeLongText(text) : undefined;
}

export const isEmptyCodeFence = (text: string) =>
  /^```[\w-]*\s*(?:(?:\{\s*\}|\[\s*\])\s*)?```$/.test(text.trim());

export const isCodeFencePiece = (text: string) => /^(```[\w-]*|\{\}|\[\])$/.test(text.trim());

function describeLongText(content: string): DocumentSummary {
  const firstLine = content.split('\n').find((line) => !/^([-=]{3,})?$/.test(line.trim()));
  const title = firstLine ? summarizeInline(firstLine, maxTitleLength) : t('transcript.longText');
  return { title, detail: documentSizeLabel(content), iconName: 'document', content };
}

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0;

const measure = (text: string) => ({
  lines: count(text, /\n/g) + 1,
  characters: text.length,
  fences: count(text, /```/g),
});

const isLong = ({ lines, characters }: ReturnType<typeof measure>) =>
  lines > 5 || characters >= 900;

function documentSizeLabel(text: string): string {
  const { lines, characters } = measure(text);
  const rounded = characters < 1000 ? characters : `${Math.round(characters / 100) / 10}k`;
  return t('transcript.size', { lines, characters: rounded });
}

const looksLikeJson = (text: string) =>
  /^(```json\s*)?[[{]/i.test(text) && (/"[^"\n]+"\s*:/.test(text) || /[\]}][ \t]*$/m.test(text));

function looksLikeReport(text: string, headings: number): boolean {
  if (headings >= 2 || /^以下是.+(完整概况|概览|概要|总结|报告|说明|API)/.test(text)) return true;
  return (
    headings === 1 &&
    (text.length > 420 ||
      count(text, /^[ \t]*[-*][ \t]+\S/gm) >= 2 ||
      count(text, /https?:\/\/|\]\(/g) >= 2 ||
      /^[ \t]*-{3,}[ \t]*$/m.test(text))
  );
}

function reportTitle(text: string): string {
  if (/完整概况|项目概况/.test(text)) return t('transcript.projectOverview');
  if (/总结|验收|结果/.test(text)) return t('transcript.runSummary');
  const heading = /^[ \t]*#{1,3}[ \t]+(\S.*)/m.exec(text)?.[1];
  if (heading) return summarizeInline(heading, maxTitleLength);
  return t(/项目类型|文件结构/.test(text) ? 'transcript.projectOverview' : 'transcript.report');
}

function jsonTitle(text: string): string {
  const name = (/"schema"\s*:\s*"([^"]+)"/.exec(text) ?? /"id"\s*:\s*"([^"]+)"/.exec(text))?.[1];
  if (!name) return t('transcript.json');
  return t('transcript.jsonNamed', { name: summarizeInline(name, maxTitleLength) });
}

function codeTitle(text: string): string {
  const language = /```\s*([\w-]+)/.exec(text)?.[1]?.toUpperCase();
  return language ? t('transcript.codeInLanguage', { language }) : t('transcript.code');
}
