// The image on a release's page, and the dialogs in which the user accepts or replaces it.
import { readFile, stat } from 'node:fs/promises';
import type { DesktopWindow, Dialogs } from '@kivostrell/desktop-runtime/interface';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';

export const MAX_PREVIEW_IMAGE_UPLOAD_BYTES = 10 * 1024 * 1024;

type PreviewImageMime = 'image/png' | 'image/jpeg' | 'image/webp';

export interface PreviewImagePayload {
  buffer: Uint8Array;
  mime: PreviewImageMime;
  source: 'auto' | 'manual';
}

/** Where and in which language the user is asked. */
export interface DialogContext {
  dialogs: Pick<Dialogs, 'open' | 'message'>;
  window?: DesktopWindow;
  locale: Locale;
  /** What is to be published. The service's page may have asked for another app than it shows. */
  appName: string;
}

const preview = defineTexts({
  chooseTitle: { en: 'Choose a preview image', zh: '选择应用预览图' },
  useImage: { en: 'Use this image', zh: '使用这张图片' },
  images: { en: 'Images', zh: '图片' },
  tooLargeTitle: { en: 'The preview image is too large', zh: '预览图过大' },
  tooLarge: {
    en: 'Choose a PNG, JPG or WebP image of at most 10 MB.',
    zh: '请选择 10 MB 以内的 PNG、JPG 或 WebP 图片。',
  },
  wrongTypeTitle: { en: 'Unsupported image format', zh: '图片格式不支持' },
  wrongType: { en: 'Choose a PNG, JPG or WebP image.', zh: '请选择 PNG、JPG 或 WebP 图片。' },
  confirmTitle: { en: 'Publish “{app}” for everyone?', zh: '向所有人发布「{app}」？' },
  none: { en: 'No preview image was made.', zh: '没有生成应用预览图。' },
  noneDetail: {
    en: 'You can choose a PNG, JPG or WebP image. The server re-encodes it and removes its metadata.',
    zh: '你可以手动选择一张 PNG、JPG 或 WebP 图片，服务器会重新编码并去除元数据。',
  },
  manual: {
    en: 'The image you chose will be shown on the app’s KivoHub page.',
    zh: '将使用你选择的图片展示在Kivo集市详情页。',
  },
  manualDetail: {
    en: 'The server re-encodes the image and removes its metadata.',
    zh: '服务器会重新编码图片并去除元数据。',
  },
  auto: {
    en: 'This preview, made in isolation, will be shown on the app’s KivoHub page.',
    zh: '将使用这张隔离环境生成的预览图展示在Kivo集市详情页。',
  },
  autoDetail: {
    en: 'It comes from a clean, single-use environment without your logins, data or files.',
    zh: '预览图来自一次性干净环境，不包含本机登录态、历史数据或真实文件权限。',
  },
  choose: { en: 'Choose image', zh: '选择图片' },
  withoutImage: { en: 'Publish without image', zh: '无图发布' },
  publish: { en: 'Publish', zh: '发布' },
  change: { en: 'Change image', zh: '修改图片' },
  cancel: { en: 'Cancel', zh: '取消' },
});

const translatorFor = (locale: Locale) => createTranslator({ preview }, () => locale);

function detectPreviewImageMime(bytes: Uint8Array): PreviewImageMime | undefined {
  const head = Buffer.from(bytes.subarray(0, 12)).toString('latin1');
  if (head.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png';
  if (head.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  return head.startsWith('RIFF') && head.slice(8) === 'WEBP' ? 'image/webp' : undefined;
}

export function previewImageToDataUrl(image: PreviewImagePayload | undefined): string | null {
  return image ? `data:${image.mime};base64,${Buffer.from(image.buffer).toString('base64')}` : null;
}

/** Undefined means publishing without an image. */
export async function confirmMarketplacePreviewImage(
  context: DialogContext,
  initial: PreviewImagePayload | undefined,
): Promise<PreviewImagePayload | undefined | 'cancelled'> {
  const t = translatorFor(context.locale);
  let selected = initial;
  for (;;) {
    const kind = selected?.source ?? 'none';
    const choices = selected
      ? (['publish', 'change', 'cancel'] as const)
      : (['choose', 'withoutImage', 'cancel'] as const);
    const { button } = await context.dialogs.message(
      {
        type: 'question',
        message: t('preview.confirmTitle', { app: context.appName }),
        detail: `${t(`preview.${kind}`)}\n${t(`preview.${kind}Detail`)}`,
        image: previewImageToDataUrl(selected) ?? undefined,
        buttons: choices.map((choice) => t(`preview.${choice}`)),
        defaultButton: 2,
        cancelButton: 2,
      },
      context.window,
    );
    const choice = choices[button] ?? 'cancel';
    if (choice === 'cancel') return 'cancelled';
    if (choice === 'publish' || choice === 'withoutImage') return selected;
    selected = (await chooseMarketplacePreviewImage(context)) ?? selected;
  }
}

async function chooseMarketplacePreviewImage({
  dialogs,
  window,
  locale,
}: DialogContext): Promise<PreviewImagePayload | undefined> {
  const t = translatorFor(locale);
  const refuse = async (reason: 'tooLarge' | 'wrongType') => {
    const texts = { message: t(`preview.${reason}Title`), detail: t(`preview.${reason}`) };
    await dialogs.message({ type: 'warning', ...texts }, window);
    return undefined;
  };
  const filters = [{ name: t('preview.images'), extensions: ['png', 'jpg', 'jpeg', 'webp'] }];
  const texts = { title: t('preview.chooseTitle'), acceptLabel: t('preview.useImage') };
  const [file] = await dialogs.open({ ...texts, filters }, window);
  if (!file) return undefined;
  if ((await stat(file)).size > MAX_PREVIEW_IMAGE_UPLOAD_BYTES) return refuse('tooLarge');
  const buffer = await readFile(file);
  const mime = detectPreviewImageMime(buffer);
  return mime ? { buffer, mime, source: 'manual' } : refuse('wrongType');
}
