// Recognizes the one-line status messages of the command-line tool.
import type { ToolPresentation } from '../../../contracts/authoring/tool-presenters.ts';
import { t } from '../texts/catalog.ts';

type Look = Pick<ToolPresentation, 'iconName' | 'severity'> & Partial<ToolPresentation>;

const warningSign = /^⚠\uFE0F\s*/;
const checkMark = /^[✓✔]\s*/;
const readVerb = /^已?读取\s+/;
const checked: Look = { iconName: 'check', severity: 'normal' };

const looksByVerb: [RegExp, Look][] = [
  [readVerb, { iconName: 'file', severity: 'muted', groupKey: 'read' }],
  [/^(已?搜索|已?检索|查找)\s/, { iconName: 'search', severity: 'muted', groupKey: 'search' }],
  [/^(已?运行|执行)\s/, { iconName: 'terminal', severity: 'normal' }],
  [/^已?(编辑|创建|写入)\s/, { iconName: 'edit', severity: 'important' }],
  [/^(已?安装|自动修复|已自动修正|在 KivoStrell 沙箱|沙箱实测|真实流程自测)/, checked],
];

export function recognizeActivity(text: string, isStep = false): ToolPresentation | undefined {
  const line = text.trim();
  if (text.includes('\n\n')) return undefined;
  const row = (title: string, look: Look): ToolPresentation => ({
    title,
    detail: '',
    groupKey: null,
    hidden: false,
    canExpand: true,
    expandedContent: line,
    ...look,
  });
  if (warningSign.test(line)) {
    const note = line.replace(warningSign, '');
    const look: Look = { iconName: 'document', severity: 'muted', expandedContent: note || line };
    return row(note || t('chat.activityNote'), look);
  }
  if (checkMark.test(line)) {
    return row(line.replace(checkMark, '') || t('chat.activityDone'), checked);
  }
  const plain = line.replace(/^[·•]\s*/, '');
  const look =
    looksByVerb.find(([verb]) => verb.test(plain))?.[1] ?? (isStep ? checked : undefined);
  return look && row(plain.replace(readVerb, '已读取 '), look);
}
