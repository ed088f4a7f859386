import { officeActions, speechActions } from '../../../contracts/app-bridge/actions/office.ts';
import {
  LOCAL_ASSETS_COMPONENT,
  LOCAL_ASSETS_HEALTH,
  readyEngineStatus,
} from '../../office/engine-status.ts';
import { getKivoOfficeRuntimeHost as getHost } from '../../office/runtime-host.ts';
import { signAsrTicket } from '../../speech/asr-ticket.ts';
import { defineFamily } from '../family.ts';

const engineLocation = { baseUrl: null, onlyOffice: LOCAL_ASSETS_HEALTH };

const disabled = (name: string) => () => {
  throw new Error(
    `${name} is disabled for KivoOffice local-assets; use KivoAgent native Office/file tools instead.`,
  );
};

export const officeFamily = defineFamily(officeActions, {
  'office.createSession': (input, { appId }) => getHost().createSession(appId, input),
  'office.getSession': ({ sessionId }, { appId }) => getHost().getSession(appId, sessionId),
  'office.exportSession': ({ sessionId }, { appId }) => getHost().exportSession(appId, sessionId),
  'office.snapshotSession': ({ sessionId, label }, { appId }) =>
    getHost().snapshotSession(appId, sessionId, label),
  'office.restoreSession': ({ sessionId, snapshotId }, { appId }) =>
    getHost().restoreSession(appId, sessionId, snapshotId),
  'office.replaceSessionFile': ({ sessionId, sourcePath }, { appId }) =>
    getHost().replaceSessionFile(appId, sessionId, sourcePath),
  'office.disposeSession': ({ sessionId }, { appId }) => getHost().disposeSession(appId, sessionId),
  'office.start': () => engineLocation,
  'office.health': () => ({
    ok: true,
    name: 'kivooffice-local-assets-bridge',
    ...engineLocation,
    engine: readyEngineStatus(),
    sessions: getHost().sessionCount,
    component: LOCAL_ASSETS_COMPONENT,
  }),
  'office.refreshEngineStatus': readyEngineStatus,
  'office.installEngine': readyEngineStatus,
  'office.pauseInstall': () => ({ ok: true, wasInflight: false }),
  'office.getDocText': disabled('getDocText'),
  'office.replaceDocText': disabled('replaceDocText'),
});

export const speechFamily = defineFamily(speechActions, {
  'media.asr.ticket': ({ path }, { appId }) => signAsrTicket(appId, path),
});
