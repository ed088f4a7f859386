// The shell's frame: appearance, navigation, onboarding, consent and gates, one slice each. State that
// only one feature uses belongs in a store of its own in that feature's folder, not here.
import { create } from 'zustand';
import { type AppearanceSlice, createAppearanceSlice } from './appearance-slice.ts';
import { type ConsentSlice, createConsentSlice } from './consent-slice.ts';
import { createGateSlice, type GateSlice } from './gate-slice.ts';
import { createNavigationSlice, type NavigationSlice } from './navigation-slice.ts';
import { createOnboardingSlice, type OnboardingSlice } from './onboarding-slice.ts';

export type UIState = AppearanceSlice &
  ConsentSlice &
  GateSlice &
  NavigationSlice &
  OnboardingSlice;

export const useUIStore = create<UIState>()((...store) => ({
  ...createAppearanceSlice(...store),
  ...createConsentSlice(...store),
  ...createGateSlice(...store),
  ...createNavigationSlice(...store),
  ...createOnboardingSlice(...store),
}));
