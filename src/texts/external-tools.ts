import { defineTexts } from '../../contracts/texts/translator.ts';

export const externalToolTexts = defineTexts({
  title: { en: 'External AI Tools', zh: '外部 AI 工具' },
  note: {
    en: 'Type /kivoapp in your AI coding tool to build KivoStrell apps with natural language.',
    zh: '在 AI 编程工具中输入 /kivoapp 即可用自然语言制作 KivoStrell 应用。',
  },
  rescan: { en: 'Rescan', zh: '重新检测' },
  loading: { en: 'Loading...', zh: '加载中...' },
  ready: { en: '/kivoapp ready', zh: '/kivoapp 已就绪' },
  detected: { en: 'detected, not configured', zh: '已检测到，待配置' },
  notFound: { en: 'not found', zh: '未检测到' },
  install: { en: 'Install', zh: '一键安装' },
  installing: { en: 'Installing...', zh: '安装中...' },
  installLog: { en: 'Installation log', zh: '安装日志' },
  confirmTitle: {
    en: 'Install the Claude Code command line?',
    zh: '要安装 Claude Code 命令行吗？',
  },
  confirmDetail: {
    en: 'KivoStrell first installs the copy that it carries. If it has none, it downloads a pinned native package from the public package registry or a mirror and verifies its sha512 integrity. No install scripts are run.',
    zh: 'KivoStrell 会优先安装自带的版本。若没有自带版本，则从公共软件包仓库或其镜像下载固定版本的原生包，并校验 sha512 完整性，不会运行任何安装脚本。',
  },
});
