import { statSync } from 'node:fs';
import { messageOf } from '../../../../contracts/message-of.ts';
import { normalizeV2IdToV1AppId } from '../../../../contracts/package/app-id.ts';
import { packAppDir } from '../../../../contracts/package/zip/pack.ts';
import { peekManifestJson } from '../../../../contracts/package/zip/unpack.ts';
import { isText } from '../../../../contracts/records.ts';
import type { Arguments } from '../arguments.ts';
import { CliError } from '../cli-error.ts';
import type { Run } from '../command-table.ts';
import { callDesktop } from '../desktop.ts';
import { readInputFile } from '../read-input-file.ts';
import { paint } from '../terminal.ts';
import { chooseInstallMode, withPackageFile } from '../workflow/package-file.ts';

export const install: Run = (args) => send('install', args);
export const update: Run = (args) => send('update', args);

async function send(route: 'install' | 'update', args: Arguments) {
  const [path = ''] = args.positionals;
  const ifMatch = args.wholeNumber('--if-match', 'rev:');
  const bytes = await readPackage(path);
  const manifest = await peekManifestJson(bytes);
  const id = [manifest?.id, manifest?.app_id].find(isText);
  if (!id) {
    throw new CliError(
      'E_VALIDATION',
      `${path} is not a .kivo package: it has no manifest with an id.`,
    );
  }
  const appId = normalizeV2IdToV1AppId(id);
  const data = await withPackageFile(bytes, (file) => {
    const kivoPackage = { ...file, appId, installMode: chooseInstallMode() };
    const input = { kivoPackage, focus: !args.has('--no-open') };
    return callDesktop(route, { appId, ifMatch, input });
  }).catch((error: CliError) => {
    if (error.code === 'E_NOT_FOUND') {
      const message = `${appId} is not installed. Use \`kivoapp install\` for a new app.`;
      throw new CliError('E_NOT_INSTALLED', message, error.data);
    }
    if (error.code !== 'E_CONFLICT') throw error;
    const message = `appId already installed: ${appId}. Use \`kivoapp update\` to replace it.`;
    throw new CliError(error.code, message, error.data);
  });
  const verb = route === 'install' ? 'Installed' : 'Updated';
  return {
    data,
    text: paint('green', `${verb} ${data.appId} (${data.installMode}, rev:${data.rev}).`),
  };
}

function readPackage(path: string): Promise<Buffer> {
  if (!statSync(path, { throwIfNoEntry: false })?.isDirectory()) return readInputFile(path);
  return packAppDir(path).catch((error) => {
    throw new CliError('E_VALIDATION', `${messageOf(error)}. Fix this in ${path} and try again.`);
  });
}
