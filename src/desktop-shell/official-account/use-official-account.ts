import { useCallback, useEffect, useState } from 'react';
import { useCatalogStore } from '../../model-config/catalog-store.ts';
import {
  getOfficialLoginBase,
  loadStoredOfficialJwt,
  storeOfficialJwt,
} from '../../model-config/official-login.ts';
import { handleOfficialLogout } from '../../model-config/setup/index.ts';
import {
  type MeResult,
  type OfficialDevice,
  officialMe,
  officialUnbindDevice,
} from '../../official-channel/official-api.ts';
import type { LoginProblem } from './use-phone-login.ts';

const staleTokenCodes = ['DEVICE_UNBOUND', 'TOKEN_EXPIRED', 'INVALID_TOKEN'];

type AccountView =
  | { kind: 'loading' }
  | { kind: 'loggedOut'; hasExpired?: boolean }
  | { kind: 'error'; problem: LoginProblem }
  | { kind: 'ready'; jwt: string; account: MeResult; problem?: LoginProblem };

export function useOfficialAccount() {
  const loginBase = useCatalogStore(getOfficialLoginBase);
  const [view, setView] = useState<AccountView>({ kind: 'loading' });
  const reload = useCallback(() => {
    setView({ kind: 'loading' });
    void loadAccount(loginBase).then(setView);
  }, [loginBase]);
  useEffect(reload, [reload]);

  async function unbind(device: OfficialDevice): Promise<void> {
    if (view.kind !== 'ready') return;
    const { jwt, account } = view;
    const result = await officialUnbindDevice(loginBase, jwt, device.id);
    if (result.ok ? device.isCurrent : result.status === 401) {
      await handleOfficialLogout();
      setView({ kind: 'loggedOut', hasExpired: !result.ok });
    } else if (result.ok) {
      setView({ kind: 'ready', jwt, account: { ...account, devices: result.data.devices } });
    } else {
      setView(result.status === 404 ? await loadAccount(loginBase) : { ...view, problem: result });
    }
  }

  return { view, reload, unbind };
}

async function loadAccount(loginBase: string): Promise<AccountView> {
  const { jwt, fromCanonical } = await loadStoredOfficialJwt();
  if (!jwt) return { kind: 'loggedOut' };
  const result = await officialMe(loginBase, jwt);
  if (result.ok) {
    // If this fails, the next load tries again.
    if (fromCanonical) storeOfficialJwt(jwt).catch(() => {});
    return { kind: 'ready', jwt, account: result.data };
  }
  const isStale = result.status === 401 && staleTokenCodes.includes(result.code);
  if (!isStale) return { kind: 'error', problem: result };
  await handleOfficialLogout();
  return { kind: 'loggedOut', hasExpired: true };
}
