// Rebuilds the live route after local storage was lost. Its key is a secret, and is still there.
import { buildFormValuesFromSaved, writeCanonicalLocalStorage } from './activate-saved-config.ts';
import { noRoute, writeLiveRoute } from './live-config.ts';
import { loadStoredOfficialJwt, persistOfficialLogin } from './official-login.ts';
import { readLiveApiKey, withLiveRoute } from './route-keys.ts';
import { computeKeyFingerprint, loadSavedConfigs } from './saved-configs.ts';

/** Takes the route on which the live key was last used. */
export async function restoreLiveRoute(): Promise<void> {
  const apiKey = await readLiveApiKey();
  if (!apiKey) return;
  const { jwt, fromCanonical } = await loadStoredOfficialJwt();
  if (jwt === apiKey) return fromCanonical ? undefined : persistOfficialLogin({ jwt });

  const keyFingerprint = computeKeyFingerprint(apiKey);
  const saved = (await loadSavedConfigs()).find((one) => one.keyFingerprint === keyFingerprint);
  await withLiveRoute('exclusive', async () => {
    if (saved) writeCanonicalLocalStorage(buildFormValuesFromSaved(saved));
    // Truncated storage may hold an earlier route, whose host must not get this key.
    else writeLiveRoute(noRoute);
  });
}
