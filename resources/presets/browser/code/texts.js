const texts = {
  en: {
    browser: 'Browser',
    tabs: 'Tabs',
    newTab: 'New tab',
    closeTab: 'Close tab',
    back: 'Back',
    forward: 'Forward',
    reload: 'Reload',
    stop: 'Stop',
    address: 'Search or enter an address',
    secure: 'The connection is secure',
    insecure: 'The connection is not secure',
    startTitle: 'Where to?',
    startHint: 'Search or enter an address above. Your sign-ins stay on this computer.',
    fail: 'This page can’t be reached',
    failHint: 'Check the address and your connection, then try again.',
    certificate: 'This connection is not private',
    certificateHint: 'The site’s certificate is not valid, so the page was not loaded.',
    'renderer-gone': 'This tab has crashed',
    'renderer-goneHint': 'Your other tabs are not affected.',
    unresponsive: 'This page is not responding',
    unresponsiveHint: 'Wait for it to come back, or reload it and lose what you entered there.',
    notWeb: 'Only http and https addresses can be opened.',
    site_requires_human_verification: 'This site may ask you to prove that you are a person.',
    rate_limited: 'This site is limiting requests. Try again in a while.',
    blocked: 'This site has refused access.',
    wantsTab: '{site} wants to open a tab.',
    wantsDownload: '{site} wants to save more files on this computer.',
    allow: 'Allow',
    refuse: 'Don’t allow',
    awaitsTab: 'The agent is waiting for you to return to its tab, “{title}”.',
    awaitsPause: 'The agent continues once you stop typing.',
    showTab: 'Show tab',
    downloads: 'Downloads',
    completed: 'Saved to Downloads',
    cancelled: 'Cancelled',
    failed: 'Download failed',
    cancel: 'Cancel',
    showInFolder: 'Show in folder',
    dismiss: 'Dismiss',
  },
  'zh-CN': {
    browser: '浏览器',
    tabs: '标签页',
    newTab: '新标签页',
    closeTab: '关闭标签页',
    back: '后退',
    forward: '前进',
    reload: '重新加载',
    stop: '停止',
    address: '搜索或输入网址',
    secure: '连接是安全的',
    insecure: '连接不安全',
    startTitle: '想去哪里？',
    startHint: '在上方搜索或输入网址。登录状态只保存在这台电脑上。',
    fail: '无法访问此页面',
    failHint: '请检查网址和网络连接，然后重试。',
    certificate: '此连接不是私密连接',
    certificateHint: '该网站的证书无效，因此未加载页面。',
    'renderer-gone': '此标签页已崩溃',
    'renderer-goneHint': '其他标签页不受影响。',
    unresponsive: '此页面没有响应',
    unresponsiveHint: '可以等待它恢复；重新加载会丢失已在页面中输入的内容。',
    notWeb: '只能打开 http 和 https 网址。',
    site_requires_human_verification: '此网站可能要求进行人机验证。',
    rate_limited: '此网站正在限制访问频率，请稍后再试。',
    blocked: '此网站拒绝了访问。',
    wantsTab: '{site} 想打开一个标签页。',
    wantsDownload: '{site} 想在这台电脑上保存更多文件。',
    allow: '允许',
    refuse: '不允许',
    awaitsTab: '智能体正在等你回到它的标签页“{title}”。',
    awaitsPause: '你停止输入后，智能体会继续。',
    showTab: '显示标签页',
    downloads: '下载',
    completed: '已保存到“下载”文件夹',
    cancelled: '已取消',
    failed: '下载失败',
    cancel: '取消',
    showInFolder: '在文件夹中显示',
    dismiss: '移除',
  },
};

export const t = (key, values = {}) =>
  texts[document.documentElement.lang][key]?.replace(/\{(\w+)\}/g, (_match, name) => values[name]);

export function setLocale(locale) {
  document.documentElement.lang = locale in texts ? locale : 'en';
  translate(document);
}

export function translate(root) {
  for (const element of root.querySelectorAll('[data-text]')) {
    element.textContent = t(element.dataset.text);
  }
  for (const element of root.querySelectorAll('[data-name]')) {
    element.ariaLabel = t(element.dataset.name);
  }
  for (const element of root.querySelectorAll('[data-label]')) {
    element.ariaLabel = t(element.dataset.label);
    element['placeholder' in element ? 'placeholder' : 'title'] = element.ariaLabel;
  }
}
