// Values that pages of the shell find on their window.
declare global {
  /** True while the top frame itself renders the main chat. */
  var __KIVOSTRELL_MAIN_CHAT_INLINE__: boolean | undefined;

  interface Document {
    /** Has a screen reader say the text. Not in TypeScript's library yet. */
    ariaNotify?(text: string): void;
  }
}

export {};
