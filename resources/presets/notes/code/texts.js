const texts = {
  en: {
    notes: 'Notes',
    newNote: 'New note',
    search: 'Search',
    noMatches: 'No notes match your search.',
    write: 'Write',
    preview: 'Preview',
    editor: 'Start writing. Markdown works: # heading, **bold**, - list',
    deleteNote: 'Delete note',
    untitled: 'Untitled',
    emptyTitle: 'A place for your thoughts',
    emptyHint: 'Notes are saved on this computer as you type.',
    firstNote: 'Write a note',
    deleted: 'Note deleted',
    undo: 'Undo',
    failed: 'Something went wrong:',
    retry: 'Try again',
  },
  'zh-CN': {
    notes: '笔记',
    newNote: '新建笔记',
    search: '搜索',
    noMatches: '没有找到匹配的笔记。',
    write: '编辑',
    preview: '预览',
    editor: '开始书写。支持 Markdown：# 标题、**粗体**、- 列表',
    deleteNote: '删除笔记',
    untitled: '无标题',
    emptyTitle: '随手记下你的想法',
    emptyHint: '笔记会随输入自动保存在这台电脑上。',
    firstNote: '写一条笔记',
    deleted: '笔记已删除',
    undo: '撤销',
    failed: '出错了：',
    retry: '重试',
  },
};

export const t = (key) => texts[document.documentElement.lang][key];

/** Translates the page's fixed texts. */
export function setLocale(locale) {
  document.documentElement.lang = locale in texts ? locale : 'en';
  for (const element of document.querySelectorAll('[data-text]')) {
    element.textContent = t(element.dataset.text);
  }
  for (const element of document.querySelectorAll('[data-label]')) {
    element.ariaLabel = t(element.dataset.label);
    element['placeholder' in element ? 'placeholder' : 'title'] = element.ariaLabel;
  }
}
