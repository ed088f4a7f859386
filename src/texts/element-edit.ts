import { defineTexts } from '../../contracts/texts/translator.ts';

export const elementEditTexts = defineTexts({
  bar: { en: 'Change this element', zh: '修改此元素' },
  placeholder: { en: 'Describe what to change…', zh: '描述你想要的改动…' },

  color: { en: 'Change color', zh: '改颜色' },
  colorRequest: { en: 'Change the color', zh: '换个颜色' },
  size: { en: 'Resize', zh: '改大小' },
  sizeRequest: { en: 'Make it bigger', zh: '大一点' },
  wording: { en: 'Edit text', zh: '改文案' },
  wordingRequest: { en: 'Edit the text', zh: '修改文案' },
  fontSize: { en: 'Font size', zh: '改字号' },
  fontSizeRequest: { en: 'Increase font size', zh: '字号大一点' },
  corners: { en: 'Round corners', zh: '加圆角' },
  cornersRequest: { en: 'Add border-radius', zh: '加圆角' },
  shadow: { en: 'Add shadow', zh: '加阴影' },
  shadowRequest: { en: 'Add shadow', zh: '加阴影' },
  background: { en: 'Background', zh: '改背景' },
  backgroundRequest: { en: 'Change background color', zh: '换个背景色' },
  spacing: { en: 'Spacing', zh: '改间距' },
  spacingRequest: { en: 'Adjust spacing', zh: '调整间距' },
  remove: { en: 'Remove', zh: '删除' },
  removeRequest: { en: 'Remove this element', zh: '删除这个元素' },
});
