import { mkdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import type { PrintOptions } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { getDownloadsFolder } from '../../core/downloads-folder.ts';
import { resolveBrowserArtifactPath, type SaveTo } from './artifact-path.ts';
import { type ArtifactTask, originForUrl } from './artifact-task.ts';
import { askWhereToSave, describeFileError, describeSavedFile } from './save-file.ts';

const PRINT_TIMEOUT_MS = 120_000;

export async function runBrowserSavePdfTask(
  task: ArtifactTask,
  {
    suggestedFilename,
    saveTo,
    ...options
  }: PrintOptions & { suggestedFilename?: string; saveTo: SaveTo },
) {
  const { page, title, url } = task.tab;
  const { finalPath } = resolveBrowserArtifactPath({
    rootDir: getDownloadsFolder(),
    requestedName: suggestedFilename,
    fallbackName: title.replace(/[/\\]/g, '_') || 'page',
    saveTo,
    forceExtension: '.pdf',
    alwaysConfirm: true,
  });
  const path = await askWhereToSave('Save Page as PDF', finalPath, task.window, '.pdf');
  task.assertTabUnchanged('PDF print');
  const place = { fileName: basename(path), directoryLabel: 'user-selected' };
  task.report('running', 'Generating PDF', place);
  try {
    const pdf = await withTimeout(page.printToPdf(options), PRINT_TIMEOUT_MS, 'printing timed out');
    await mkdir(dirname(path), { recursive: true });
    await atomicWrite(path, pdf);
    const file = await describeSavedFile(path, true);
    return { ...file, pageTitle: title, url, origin: originForUrl(url) };
  } catch (error) {
    throw new Error(`PDF_PRINT_FAILED: ${describeFileError(error)}`);
  }
}
