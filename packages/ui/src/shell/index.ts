// A compact desktop shell. It is a separate entry, so that only its users load it.
export { type ShellAppEntry, type ShellContextValue, ShellProvider } from './context.ts';
export { DesktopLayoutV3 } from './DesktopLayoutV3.tsx';
