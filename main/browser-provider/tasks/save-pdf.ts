import { mkdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import type { PrintOptions } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { redactBrowserUrlForOutput } from '../../browser-host/redact-url.ts';
import { getDownloadsFolder } from '../../core/downloads-folder.ts';
import { resolveBrowserArtifactPath, type SaveTo } from './artifact-path.ts';
import { type ArtifactTask, originForUrl } from './artifact-task.ts';
import {
  askWhereToSave,
  describeFileError,
  describeSavedFile,
  directoryLabelOf,
} from './save-file.ts';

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
  const { finalPath, confirmReason } = resolveBrowserArtifactPath({
    rootDir: getDownloadsFolder(),
    requestedName: suggestedFilename,
    fallbackName: title.replace(/[/\\]/g, '_') || 'page',
    saveTo,
    forceExtension: '.pdf',
    alwaysConfirm: true,
  });
  const proposed = { fileName: basename(finalPath), directoryLabel: directoryLabelOf(true) };
  task.log('pdf choose path start', { ...proposed, confirmReason });
  const path = await askWhereToSave('Save Page as PDF', finalPath, task.window, '.pdf');
  const place = { ...proposed, fileName: basename(path) };
  task.log('pdf choose path done', { ...place, userConfirmed: true });
  task.assertTabUnchanged('PDF print');
  task.report('running', 'Generating PDF', place);
  try {
    task.log('pdf print start', { url: redactBrowserUrlForOutput(url), ...options });
    const pdf = await withTimeout(page.printToPdf(options), PRINT_TIMEOUT_MS, 'printing timed out');
    task.log('pdf print done', { byteLength: pdf.length });
    task.log('pdf write start', { fileName: place.fileName });
    await mkdir(dirname(path), { recursive: true });
    await atomicWrite(path, pdf);
    task.log('pdf write done');
    const file = await describeSavedFile(path, true);
    return { ...file, pageTitle: title, url, origin: originForUrl(url) };
  } catch (error) {
    throw new Error(`PDF_PRINT_FAILED: ${describeFileError(error)}`);
  }
}
