import {
  type CustomSharedLib,
  customLibraryFileName,
} from '../../contracts/shared-libs/custom-library.ts';
import { desktopAPI } from '../desktop-api.ts';

/** The cache is shared by all apps, so a file counts only if it matches this app's digest. */
async function isCustomLibCached({ id, version, integrity }: CustomSharedLib): Promise<boolean> {
  const exists = desktopAPI()?.customLibExists?.(customLibraryFileName(id, version), integrity);
  return (await exists?.catch(() => false)) ?? false;
}

export async function resolveCustomLibs(libs: readonly CustomSharedLib[]) {
  const cached = await Promise.all(libs.map(isCustomLibCached));
  const needsDownload = libs.filter((_, index) => !cached[index]);
  return { allCached: needsDownload.length === 0, needsDownload };
}
