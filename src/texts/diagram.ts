import { defineTexts } from '../../contracts/texts/translator.ts';

export const diagramTexts = defineTexts({
  failed: { en: 'Render failed', zh: '渲染失败' },
  source: { en: 'Source', zh: '源码' },
  diagram: { en: 'Diagram', zh: '图表' },
  copy: { en: 'Copy', zh: '复制' },
  zoom: { en: 'Click to zoom', zh: '点击放大查看' },
  close: { en: 'Close', zh: '关闭' },
});
