// Values that pages of the shell find on their window.
declare global {
  /** True while the top frame itself renders the main chat. */
  var __KIVOSTRELL_MAIN_CHAT_INLINE__: boolean | undefined;
}

export {};
