import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';

/**
 * Pauses what plays while a page of the shell covers the app. Sent as source text: no imports or outer
 * variables.
 */
export function followVisibility(bridge: BridgeWorld): void {
  let paused: HTMLMediaElement[] = [];
  bridge.on('kivo:visibility', (state) => {
    if ((state as { visible: boolean }).visible) {
      for (const media of paused) media.play().catch(() => {});
      paused = [];
      return;
    }
    const playing = [...document.querySelectorAll('audio, video')] as HTMLMediaElement[];
    paused.push(...playing.filter((media) => !media.paused));
    for (const media of paused) media.pause();
  });
}
