const texts = {
  name: ['KivoHub', 'Kivo集市'],
  discover: ['Discover', '发现'],
  publish: ['Publish', '发布'],
  account: ['Account', '账号'],
  import: ['Import', '导入'],
  imported: ['✓ App installed', '✓ 应用已安装'],
  close: ['Close', '关闭'],
  cancel: ['Cancel', '取消'],
  retry: ['Retry', '重试'],
  failed: ['Failed: {0}', '失败：{0}'],
  loadFailed: ['This page did not load', '页面加载失败'],
  unreachable: ['The marketplace service did not answer.', '无法连接市场服务。'],

  headline: ['Discover your next app', '来发现你的下一个应用'],
  search: ['Search apps', '搜索应用'],
  noApps: ['No apps yet', '市场暂无应用'],
  noMatch: ['No app matches your search', '没有匹配的应用'],
  by: ['by {0}', '作者：{0}'],
  branches: ['{0} branches', '{0} 个分支'],
  original: ['Original by {0}', '{0} 的原版'],
  branch: ['Branch by {0}', '{0} 的分支'],
  screenshot: ['Screenshot of {0}', '{0} 的截图'],
  permissions: ['Permissions', '权限'],
  noPermissions: ['Asks for no permissions', '不申请任何权限'],
  history: ['Version history', '版本历史'],
  install: ['Install', '安装'],
  update: ['Update', '更新'],
  open: ['Open', '打开'],
  downloading: ['Downloading…', '正在下载…'],
  installing: ['Installing…', '正在安装…'],
  needsDesktop: [
    'Open KivoHub in KivoStrell to install this app.',
    '请在 KivoStrell 中打开Kivo集市以安装此应用。',
  ],

  signIn: ['Sign in', '登录'],
  signOut: ['Sign out', '退出登录'],
  signedIn: ['You are signed in.', '你已登录。'],
  signedInAs: ['Signed in as {0}', '已登录：{0}'],
  signInFirst: ['Sign in to publish your apps.', '登录后即可发布你的应用。'],
  email: ['E-mail address', '邮箱地址'],
  sendCode: ['Send code', '发送验证码'],
  code: ['Code', '验证码'],
  codeSent: [
    'A code was issued for {0}. You get it from the operator of this service, whose console shows it.',
    '已为 {0} 生成验证码。验证码显示在本服务的控制台中，请向运营方获取。',
  ],
  username: ['User name (new accounts only)', '用户名（仅新账号需要）'],

  publishTitle: ['Publish your apps', '发布你的应用'],
  nothingToPublish: [
    'Nothing to publish yet. Create an app, or change one that you installed.',
    '暂无可发布的应用。请创建应用，或修改已安装的应用。',
  ],
  notPublished: ['Not published', '未发布'],
  publishedAs: ['Published: v{0}', '已发布：v{0}'],
  notOnThisComputer: ['This app is not on this computer.', '此应用不在本机上。'],
  version: ['Version', '版本'],
  changelog: ['What changed', '更新说明'],
  publishUpdate: ['Publish update', '发布更新'],
  publishing: ['Publishing…', '正在发布…'],
  published: ['✓ v{0} is published', '✓ v{0} 已发布'],
  delist: ['Delist', '下架'],
  confirmDelist: ['Delist for everyone', '确认下架'],
  delistQuestion: [
    'The app and all its branches will no longer be listed. Installed copies stay.',
    '该应用及其所有分支将不再显示，已安装的副本不受影响。',
  ],
  delisted: ['✓ Delisted', '✓ 已下架'],
};

/** The service explains its refusals in English; these are the ones that users meet. */
const refusalsInChinese = {
  E_BAD_CODE: '验证码错误或已过期。',
  E_RATE_LIMITED: '操作过于频繁，请稍后再试。',
  E_USERNAME_REQUIRED: '请为新账号填写用户名。',
  E_USERNAME_TAKEN: '该用户名已被使用。',
  E_USERNAME_INVALID: '用户名需为 2 到 32 个字母、数字、下划线或连字符。',
  E_UNAUTHORIZED: '请先登录市场。',
  E_VERSION_NOT_HIGHER: '版本号必须高于已发布的版本。',
  E_DELISTED: '该应用已被发布者下架。',
  E_NOT_FOUND: '市场中没有该内容。',
  E_INTERNAL: '市场服务内部出错，请稍后再试。',
};

export const refusalText = (code, message) =>
  (currentLocale() === 'zh' && refusalsInChinese[code]) || message;

export function currentLocale() {
  const asked = window.kivoBridge?.env.locale ?? new URLSearchParams(location.search).get('locale');
  return /^zh/i.test(asked ?? navigator.language) ? 'zh' : 'en';
}

export const t = (key, value) =>
  texts[key][currentLocale() === 'zh' ? 1 : 0].replace('{0}', () => value);

/** The family with its title and description in the user's language, if its package has them. */
export function translateFamily(family) {
  const locale = currentLocale() === 'zh' ? 'zh-CN' : 'en';
  return {
    ...family,
    title: family.localized_title?.[locale] || family.title,
    description: family.localized_description?.[locale] || family.description,
  };
}
