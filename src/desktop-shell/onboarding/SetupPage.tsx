import { lazy, Suspense } from 'react';

// Most starts never show it, so it comes when it is asked for.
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
