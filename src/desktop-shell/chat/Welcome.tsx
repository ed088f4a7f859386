import { useKivoAgentBridge } from '../../bridge/bridge-store.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { Logo } from '../Logo.tsx';

const texts = {
  zh: {
    title: '欢迎使用 KivoStrell',
    introduction: '你可以直接打开和使用左侧已有应用。需要创建或修改应用时，再配置 AI 模型即可。',
    sections: [
      ['可直接使用', '浏览左侧应用 · 打开本地工具 · 导入 .kivo 应用'],
      [
        '直接对话让 KivoStrell 帮你做事',
        '读 PDF/Word/Excel 提要点 · 写报告 · 起草方案 · 浏览网页做总结 · 表格数据分析 · 翻译润色文案 · 安排定时任务',
      ],
      ['让 KivoStrell 帮你做应用', '一句话创建应用 · 修改界面和功能 · 对话式迭代'],
    ],
    configure: '配置 AI 模型',
  },
  en: {
    title: 'Welcome to KivoStrell',
    introduction:
      'You can open and use existing apps right away. Configure an AI model when you want to create or edit apps.',
    sections: [
      ['Ready Now', 'Browse apps · Open local tools · Import .kivo apps'],
      [
        'Chat with KivoStrell to get things done',
        'Summarize PDF/Word/Excel · Draft reports · Write proposals · Browse and digest webpages · Analyze spreadsheets · Translate and polish text · Schedule tasks',
      ],
      [
        'Let KivoStrell build your app',
        'Create with one prompt · Edit UI and features · Iterate through chat',
      ],
    ],
    configure: 'Configure AI Model',
  },
};

export function KivoAgentWelcomeBubble() {
  const t = texts[useUIStore((state) => state.locale)];
  const isConfigured = useKivoAgentBridge((state) => state.configured);
  return (
    <div className="welcome">
      <div>
        <Logo className="mb-3 size-9" />
        <p className="mb-1 text-lg font-semibold">{t.title}</p>
        <p className="text-muted">{t.introduction}</p>
      </div>
      {t.sections.map(([title, items]) => (
        <div key={title}>
          <p className="font-medium">{title}</p>
          <p className="text-muted">{items}</p>
        </div>
      ))}
      {!isConfigured && <KivoAgentKeyButton />}
    </div>
  );
}

export function KivoAgentKeyButton() {
  const { configure } = texts[useUIStore((state) => state.locale)];
  return (
    <button
      type="button"
      className="main-button transition-opacity duration-150 hover:opacity-85"
      onClick={() => useUIStore.getState().openKivoAgentSettings()}
    >
      {configure}
    </button>
  );
}
