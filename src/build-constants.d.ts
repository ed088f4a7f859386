/// <reference types="vite/client" />

/** The desktop's version, set by the page build. */
declare const __APP_VERSION__: string;
