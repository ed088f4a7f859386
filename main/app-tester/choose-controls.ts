// Chooses what a user would use first: the form for a new entry, its values, and its button.
import type { Control } from './page-kit.ts';

export const ENTRY = 'KivoStrell self-test';
export const SECOND_ENTRY = 'Second test entry';
export const RENAMED_ENTRY = 'Renamed test entry';
export const OTHER_ENTRY = 'Further test entry';
const ENTRY_NUMBER = '73';
const EXAMPLE_URL = 'https://example.com/kivostrell-self-test';

const words = {
  accept:
    /^(?:\+|＋|✓|✔)|添加|新增|增加|保存|提交|确定|确认|创建|记录|记一笔|完成|发送|计算|转换|换算|生成|加入|打卡|好的|\b(?:add|save|create|submit|ok|done|confirm|log|record|send|convert|calculate|compute|generate|apply|set|update|insert|post|go|enter|track|check|guess|solve|run)\b/i,
  refuse:
    /^[×✕✖✗xX]$|取消|关闭|返回|删除|清空|清除|重置|移除|\b(?:cancel|close|back|delete|clear|reset|remove|discard|dismiss)\b/i,
  open: /^(?:\+|＋)|新建|添加|新增|增加|创建|记一笔|写|新的|\b(?:new|add|create|compose|write|log|record)\b/i,
  /** What promises to keep the entry. */
  store: /添加|新增|保存|记录|记一笔|\b(?:add|save|log|record)\b/i,
  begin:
    /开始|进入|跳过|知道了|好的|继续|玩|\b(?:start|begin|play|get started|continue|skip|got it|let'?s go|enter|next|ok)\b/i,
  search: /搜索|查找|筛选|过滤|\b(?:search|filter|find)\b/i,
  url: /url|uri|\blink|链接|网址/i,
  number:
    /金额|价格|数量|体重|距离|分钟|小时|时长|预算|单价|年龄|\b(?:amount|price|quantity|qty|weight|distance|minutes|hours|budget|cost|age|number|count)\b/i,
  remove: /^x$|[×✕✖✗]$|🗑\uFE0F?$|删除|移除|删掉|\b(?:delete|remove|trash|discard)\b/iu,
  edit: /^(?:✎|✏\uFE0F?|🖉)$|编辑|修改|改名|重命名|\b(?:edit|rename|change|modify)\b/iu,
  set: /设置|设定|应用|\b(?:settings?|apply|preferences)\b/i,
  goBack:
    /^\W*(?:返回|上一步|上一页|取消|撤销|关闭|(?:(?:go )?back|previous|cancel|close|undo)\b)/i,
  /** Removes what is finished. */
  tidy: /清空|清除|清理|\b(?:clear|clean up|tidy|remove (?:done|completed|finished|ticked))\b/i,
  /** What may well take an entry out of sight. */
  finish:
    /完成|归档|收起|隐藏|用掉|吃掉|归还|离开|退|\b(?:done|finish|complete|archive|hide|close|use|eat|sell|skip|snooze|check ?out|return|leave)/i,
  action:
    /解析|获取|抓取|提取|处理|生成|转换|换算|计算|运行|执行|开始|抽|掷|随机|\b(?:parse|get|fetch|extract|process|generate|convert|calculate|run|execute|start|play|roll|spin|draw|pick|shuffle|flip|next|new)\b/i,
  /** What leaves the app, or costs money. */
  forbidden: /支付|付款|登录|退出|\b(?:pay|buy|checkout|log ?in|sign ?in|log ?out)\b/i,
} as const;

export const says = (kind: keyof typeof words, { label }: Pick<Control, 'label'>) =>
  words[kind].test(label);

export interface Form {
  fields: Control[];
  submit: Control | undefined;
}

export const isSearch = (control: Control) =>
  control.kind === 'text' && (control.type === 'search' || says('search', control));

/** The first form in which something new can be entered. An address wins if the goal names one. */
export function findForm(controls: Control[], wantsUrl = false): Form | undefined {
  const usable = controls.filter(({ coveredBy }) => !coveredBy);
  const fields = usable.filter((one) => one.kind === 'text' && !isSearch(one));
  const first =
    (wantsUrl && fields.find((one) => one.type === 'url' || says('url', one))) ||
    fields.find(({ type, value }) => type !== 'number' && !value) ||
    fields.find(({ value }) => !value) ||
    fields.find(({ type }) => /number|text|textarea/.test(type));
  if (!first) return undefined;
  const inScope = controls.filter(({ scope }) => scope === first.scope);
  return {
    fields: inScope
      .filter(({ kind }) => /text|choice|toggle/.test(kind))
      .filter((one) => !isSearch(one)),
    submit: findSubmit(inScope, first),
  };
}

function findSubmit(inScope: Control[], field: Control): Control | undefined {
  const buttons = inScope.filter(
    (one) => one.kind === 'button' && !says('refuse', one) && !says('forbidden', one),
  );
  const after = inScope.slice(inScope.indexOf(field));
  return (
    buttons.find(({ isSubmit }) => isSubmit) ??
    buttons.find((one) => after.includes(one) && says('accept', one)) ??
    buttons.find((one) => says('accept', one)) ??
    buttons.find((one) => after.includes(one) && one.type !== 'link')
  );
}

/** The value that fits a field. The first free text field gets the entry's own text. */
export function valueFor(
  field: Control,
  { entry, isFirstText, url }: { entry: string; isFirstText: boolean; url: string },
): string {
  switch (field.type) {
    case 'tel':
      return ENTRY_NUMBER;
    case 'email':
      return 'self-test@example.com';
    case 'url':
      return url || EXAMPLE_URL;
    case 'password':
      return 'Self-test-73';
    case 'date':
      return today().slice(0, 10);
    case 'datetime-local':
      return today();
    case 'month':
      return today().slice(0, 7);
    case 'week':
      return '';
    case 'time':
      return '09:30';
  }
  if (says('url', field)) return url || EXAMPLE_URL;
  if (says('number', field)) return ENTRY_NUMBER;
  return isFirstText ? entry : `${entry} (more)`;
}

/** Within the field's limits, and another one than it holds, so that a result has to change. */
export function numberFor(
  { min, max, value }: Pick<Control, 'min' | 'max' | 'value'>,
  step = 0,
): string {
  const [least, greatest] = [min === '' ? -Infinity : +min, max === '' ? Infinity : +max];
  const wanted = value === '' ? [+ENTRY_NUMBER + step, 7, 3] : [+value + 1, +value - 1];
  const fitting = [...wanted, greatest, least].find((one) => one >= least && one <= greatest);
  return `${fitting ?? ENTRY_NUMBER}`;
}

/** Entries of today are the ones that a diary or a budget shows first. */
function today(): string {
  const now = new Date();
  return new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
}
