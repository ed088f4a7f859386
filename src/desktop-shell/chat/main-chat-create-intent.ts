// Detects whether a main-chat message is a follow-up on the app being authored. It must both
// request a change and refer to the app.

interface MainChatAuthoringFollowupTarget {
  appId?: string | undefined;
  installedAppId?: string | undefined;
  appName?: string | undefined;
}

const MAIN_CHAT_INTENT_TEXT_MAX_CHARS = 10_000;

const action =
  /修改|调整|更新|优化|完善|修复|修一下|重做|继续|接着|换成|改成|删除|增加|添加|去掉|移除|打不开|报错|问题|按钮|布局|文案|标题|图标|样式|颜色|功能|页面|预览|安装|打包|重新生成|edit|modify|update|change|fix|repair|continue|remove|add|replace/i;
const namedApp =
  /(?:刚才|刚刚|之前|前面|上面|当前|这个|这一个|该|那个|那一个).{0,8}(?:应用|app|工具|小工具|小程序|页面|网页|网站)|local\.[\w.-]/i;

export function shouldRouteMainChatToAuthoringFollowup(
  rawText: string,
  { appId, installedAppId, appName = '' }: MainChatAuthoringFollowupTarget = {},
): boolean {
  const text = rawText.slice(0, MAIN_CHAT_INTENT_TEXT_MAX_CHARS).replace(/\s+/g, ' ');
  if (!action.test(text)) return false;
  const ids = [appId, installedAppId].map((id = '') => id.trim().toLowerCase());
  const namesId = ids.some((id) => id.length >= 2 && text.toLowerCase().includes(id));
  return namedApp.test(text) || namesId || namesApp(text, appName.trim());
}

/** In scripts that put spaces between words, a name such as "Notes" is also an ordinary word. */
function namesApp(text: string, name: string): boolean {
  if (name.length < 2) return false;
  if (/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u.test(name)) {
    return text.toLowerCase().includes(name.toLowerCase());
  }
  const letter = '[\\p{Script=Latin}\\p{Script=Cyrillic}\\p{Script=Greek}\\p{N}]';
  const word = `(?<!${letter})${name.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}(?!${letter})`;
  const besideApp = `${word}["”’']? ?(app(?!${letter})|应用)|(?<!${letter})app ["“‘']?${word}`;
  return new RegExp(word, 'u').test(text) || new RegExp(besideApp, 'iu').test(text);
}
