// The first-run phase, and the tool and model chosen for creating apps.
import type { StateCreator } from 'zustand';
import {
  type CreateCliConfigMeta,
  loadCreateCliConfigMeta,
  updateCreateCliConfigMeta,
} from './create-cli-config.ts';
import { readPreference, writePreference } from './preferences.ts';

type OnboardingPhase = 'setup' | 'first-create' | 'working';
type CLISelection = Pick<CreateCliConfigMeta, 'cliId' | 'modelId'>;

export interface OnboardingSlice {
  onboardingPhase: OnboardingPhase;
  cliConfigured: boolean;
  cliSelection: CLISelection;

  setOnboardingPhase(phase: OnboardingPhase): void;
  setCLISelection(selection: CLISelection): void;
}

const ONBOARDING_KEY = 'kivostrell-onboarding-phase';

export const createOnboardingSlice: StateCreator<OnboardingSlice> = (set) => {
  const { cliId, modelId } = loadCreateCliConfigMeta();
  return {
    onboardingPhase: loadOnboardingPhase(),
    cliConfigured: true,
    cliSelection: { cliId, modelId },

    setOnboardingPhase(phase) {
      writePreference(ONBOARDING_KEY, phase);
      set({ onboardingPhase: phase });
    },
    setCLISelection(selection) {
      updateCreateCliConfigMeta(selection);
      set({ cliSelection: selection, cliConfigured: true });
    },
  };
};

function loadOnboardingPhase(): OnboardingPhase {
  const stored = readPreference(ONBOARDING_KEY);
  if (stored === 'setup' || stored === 'first-create') writePreference(ONBOARDING_KEY, 'working');
  return 'working';
}
