// Tells a page that reports its own failure from one that explains a limit or refuses bad input.
import { withoutTestRefusals } from '../../contracts/review/trial-errors.ts';

interface PageTexts {
  before: string;
  /** Everything that the page showed, `before` included. */
  after: string;
  /** False if the test had to make its input up, or could not supply it. */
  hadRealInput: boolean;
}

const crashes =
  /MODULE_NOT_FOUND|Cannot find module|not found in (?:user's )?PATH|ENOENT|INSTALL_REQUIRED|Error: connect|throw err|Uncaught\b|运行(?:环境|时)(?:未就绪|错误)/i;
export const CHINESE_FAILURES = /(?:操作|处理|执行|下载|加载|解析|获取)失败|(?:失败|出错)[:：]/;
const refusals = /暂?不支持|unsupported|not supported|链接格式|(?:未能|无法)[^，。\n]{0,18}/;
const answers = new RegExp(`${CHINESE_FAILURES.source}|${refusals.source}`, 'gi');

export function findFailureMarker({
  before,
  after: shown,
  hadRealInput,
}: PageTexts): string | undefined {
  const after = withoutTestRefusals(shown);
  const [crash] = crashes.exec(after) ?? [];
  if (crash) return crash;
  if (!hadRealInput) return CHINESE_FAILURES.exec(before)?.[0];
  // What was there before is a label, a hint or a warning: "删除后无法恢复".
  return after.match(answers)?.find((text) => !before.includes(text));
}
