import { recordGrants } from '../app-access/grant-audit.ts';
import { handle, handleOrReject } from '../ipc/registry.ts';
import { describeExport, exportPackage } from './export-package.ts';
import { recordPublicExposure } from './expose-audit.ts';
import {
  installLegacyPackage,
  installPackage,
  peekPackage,
  sniffPackage,
  unpackPackage,
} from './import-package.ts';
import { readTree } from './read-tree.ts';

export function registerKivoIoIPC(): void {
  handleOrReject('kivo:export:v2', exportPackage);
  handleOrReject('kivo:export:v2:describe', describeExport);
  handleOrReject('kivo:import:sniff', sniffPackage);
  handleOrReject('kivo:import:v2:peek-capabilities', peekPackage);
  handleOrReject('kivo:import:v2:install', installPackage);
  handleOrReject('kivo:import:v2:unpack', unpackPackage);
  handleOrReject('kivo:import:legacy:install', installLegacyPackage);
  handleOrReject('kivo:read-tree', readTree);
  handleOrReject('capability:audit:append', (context) => {
    recordGrants(context);
    return { ok: true };
  });
  handle('kivoagent:mcp:public-expose-audit', recordPublicExposure);
}
