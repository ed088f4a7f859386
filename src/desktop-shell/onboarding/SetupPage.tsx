import { lazy, Suspense } from 'react';

// Loaded on demand, because most launches never show it.
const SetupScreen = lazy(async () => {
  const { SetupScreen: component } = await import('./SetupScreen.tsx');
  return { default: component };
});

/** `embedded`: as the model settings inside the main panel. */
export const SetupPage = (props: { embedded?: boolean }) => (
  <Suspense>
    <SetupScreen {...props} />
  </Suspense>
);
