import { create } from 'zustand';

/** The apps whose files may be another publisher's. That outlasts the editor by a moment. */
export const useReviewedApps = create<Readonly<Record<string, boolean>>>(() => ({}));

export function setUnderReview(appId: string, isUnderReview: boolean): void {
  useReviewedApps.setState({ [appId]: isUnderReview });
}
