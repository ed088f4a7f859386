// The user's acceptance of the privacy notice and of the marketplace disclaimer.
import type { StateCreator } from 'zustand';
import { desktopAPI } from '../../desktop-api.ts';
import { readPreference, writePreference } from './preferences.ts';

export interface ConsentSlice {
  privacyDialogOpen: boolean;
  privacyAccepted: boolean;
  marketplaceDisclaimerAccepted: boolean;

  openPrivacyDialog(): void;
  closePrivacyDialog(): void;
  acceptPrivacy(): void;
  syncPrivacyConsent(): Promise<void>;
  acceptMarketplaceDisclaimer(): void;
}

const PRIVACY_ACCEPTED_KEY = 'kivostrell-privacy-accepted';
const DISCLAIMER_KEY = 'kivostrell-marketplace-disclaimer-accepted';
const consentGiven = { privacyAccepted: true, privacyDialogOpen: false };

export const createConsentSlice: StateCreator<ConsentSlice> = (set) => {
  const privacyAccepted = Boolean(readPreference(PRIVACY_ACCEPTED_KEY));
  return {
    privacyDialogOpen: !privacyAccepted,
    privacyAccepted,
    marketplaceDisclaimerAccepted: Boolean(readPreference(DISCLAIMER_KEY)),

    openPrivacyDialog: () => set({ privacyDialogOpen: true }),
    closePrivacyDialog: () => set({ privacyDialogOpen: false }),
    acceptPrivacy() {
      const acceptedAt = new Date().toISOString();
      writePreference(PRIVACY_ACCEPTED_KEY, acceptedAt);
      reportConsent(acceptedAt);
      set(consentGiven);
    },
    async syncPrivacyConsent() {
      const acceptedHere = readPreference(PRIVACY_ACCEPTED_KEY);
      try {
        const record = await desktopAPI()?.privacyGetConsent?.();
        if (record?.accepted) {
          const acceptedAt = record.acceptedAt ?? new Date().toISOString();
          writePreference(PRIVACY_ACCEPTED_KEY, acceptedAt);
          set(consentGiven);
          return;
        }
        if (record && acceptedHere) reportConsent(acceptedHere);
      } catch {
        // The main process didn't answer, so the locally stored consent decides.
      }
      if (acceptedHere) set(consentGiven);
    },
    acceptMarketplaceDisclaimer() {
      writePreference(DISCLAIMER_KEY, new Date().toISOString());
      set({ marketplaceDisclaimerAccepted: true });
    },
  };
};

function reportConsent(acceptedAt: string): void {
  desktopAPI()
    ?.privacyAccept?.(acceptedAt)
    .catch(() => {});
}
