import { defineTexts } from '../../contracts/texts/translator.ts';

export const customLibraryTexts = defineTexts({
  title: { en: 'Additional Libraries Required', zh: '需要下载额外的库' },
  description: {
    en: '"{appName}" requires these libraries to work:',
    zh: '「{appName}」需要以下库才能正常运行：',
  },
  source: { en: 'Source: {host}', zh: '来源: {host}' },
  total: { en: 'Total {size}', zh: '总计 {size}' },
  progress: {
    en: 'Downloading {name} ({current}/{total})',
    zh: '正在下载 {name} ({current}/{total})',
  },
  failed: { en: '{count} library download(s) failed', zh: '{count} 个库下载失败' },
  skip: { en: 'Skip', zh: '跳过' },
  download: { en: 'Download', zh: '下载' },
  downloading: { en: 'Downloading...', zh: '下载中...' },
});
