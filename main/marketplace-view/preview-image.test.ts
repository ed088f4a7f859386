import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import {
  confirmMarketplacePreviewImage,
  type DialogContext,
  MAX_PREVIEW_IMAGE_UPLOAD_BYTES as MAX_BYTES,
} from './preview-image.ts';

const png = (size: number) => Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex')], size);
const captured = { buffer: png(8), mime: 'image/png', source: 'auto' } as const;
const change = ['修改图片', '发布'];

test.for([
  { name: 'an image of the largest size', file: png(MAX_BYTES), outcome: 'manual image/png' },
  { name: 'a WebP image', file: Buffer.from('RIFF1234WEBP'), outcome: 'manual image/webp' },
  { name: 'one byte too many', file: png(MAX_BYTES + 1), warning: '预览图过大' },
  { name: 'a GIF image', file: Buffer.from('GIF89a......'), warning: '图片格式不支持' },
  { name: 'a cut WebP header', file: Buffer.from('RIFF1234WEB'), warning: '图片格式不支持' },
  { name: 'a cancelled file dialog' },
  { name: 'cancelling', clicks: ['取消'], outcome: 'cancelled' },
  { name: 'no image', hasNone: true, clicks: ['选择图片', '无图发布'], outcome: 'none' },
])('confirming the preview image: $name', async (given) => {
  const folder = mkdtempSync(join(tmpdir(), 'preview-image-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'picked.jpg');
  if (given.file) writeFileSync(path, given.file);
  const clicks = [...(given.clicks ?? change)];
  let warning: string | undefined;
  const dialogs: DialogContext['dialogs'] = {
    open: async () => (given.file ? [path] : []),
    async message({ type, message, buttons = [], defaultButton = 0 }) {
      if (type === 'question') expect(message + buttons[defaultButton]).toMatch(/Tea.*取消$/);
      if (type === 'warning') warning = message;
      const button = type === 'warning' ? 0 : buttons.indexOf(clicks.shift() ?? '');
      return { button, isChecked: false };
    },
  };

  const initial = given.hasNone ? undefined : captured;
  const context = { dialogs, locale: 'zh', appName: 'Tea' } as const;
  const image = await confirmMarketplacePreviewImage(context, initial);
  const outcome = typeof image === 'object' ? `${image.source} ${image.mime}` : (image ?? 'none');
  expect({ outcome, warning, clicks }).toEqual({
    outcome: given.outcome ?? 'auto image/png',
    warning: given.warning,
    clicks: [],
  });
});
