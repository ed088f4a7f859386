// The channels that give the shell page access to the operating system.
import { decodeText } from '@kivostrell/node-kit/decode-text';
import { getDesktop } from '../core/desktop.ts';
import { handle, handleOrReject } from '../ipc/registry.ts';
import { getAppDatabases } from './app-databases.ts';
import { writeClipboardPayload } from './clipboard.ts';
import { downloadCustomLibrary, hasCustomLibrary } from './custom-libraries.ts';
import { readDependency, writeDependency } from './dependency-cache.ts';
import { chooseSavePlace, pickPath, readAllowedFile, writeApprovedFile } from './file-dialogs.ts';
import {
  captureRegion,
  openExternal,
  openPath,
  saveTemporarilyAndOpen,
  showInFolder,
} from './open-files.ts';
import { acceptPrivacyTerms, readPrivacyConsent } from './privacy-consent.ts';
import { readSharedLibrary } from './shared-libraries.ts';

export function registerHostServicesIPC(): void {
  handleOrReject('capture-region', captureRegion);
  handleOrReject('show-item-in-folder', showInFolder);
  handleOrReject('open-path', openPath);
  handleOrReject('open-external', openExternal);
  handleOrReject('save-temp-and-open', saveTemporarilyAndOpen);
  handleOrReject('shared-lib:read', readSharedLibrary);

  handle('sqlite:query', async (appId, sql, parameters) => ({
    ok: true,
    ...(await getAppDatabases().query(appId, sql, parameters)),
  }));
  handle('sqlite:exec', async (appId, sql, parameters) => ({
    ok: true,
    ...(await getAppDatabases().exec(appId, sql, parameters)),
  }));

  handleOrReject('dialog:pick', (extensions, folder) => pickPath(extensions, folder));
  handle('dialog:read-file', async (path, asBase64) => {
    const bytes = await readAllowedFile(path);
    const content = asBase64 ? bytes.toString('base64') : (await decodeText(bytes)).text;
    return { ok: true, content };
  });
  handleOrReject('dialog:save', chooseSavePlace);
  handle('dialog:write-file', async (path, content, encoding) => {
    await writeApprovedFile(path, content, encoding);
    return { ok: true };
  });

  handleOrReject('dep-cache:read', readDependency);
  handle('dep-cache:write', async (key, content, hash) => {
    await writeDependency(key, content, hash);
    return { ok: true };
  });

  handleOrReject('clipboard:read', () => getDesktop().clipboard.readText());
  handle('clipboard:write', (payload, html) => writeClipboardPayload(payload, { html }));

  handleOrReject('privacy:get-consent', readPrivacyConsent);
  handleOrReject('privacy:accept', acceptPrivacyTerms);

  handleOrReject('custom-lib:exists', hasCustomLibrary);
  handle('custom-lib:download', async (cdnUrl, fileName, fallbackUrl, integrity) => ({
    ok: true,
    size: await downloadCustomLibrary(cdnUrl, fileName, fallbackUrl, integrity),
  }));
}
