// Exposes the stores to the console and to scripts. Only development builds load this.
import { PREFERENCES } from '../contracts/preferences.ts';
import { useAgentStore } from './store/agent-store.ts';
import { useAppStore } from './store/apps/app-store.ts';
import { useChatStore } from './store/chat/chat-store.ts';
import { useUIStore } from './store/ui/ui-store.ts';
import { runtimeValidation } from './sync/runtime-validation.ts';

const themes = PREFERENCES.shellTheme.values;

Object.assign(globalThis, {
  __agentStore: useAgentStore,
  __appStore: useAppStore,
  __chatStore: useChatStore,
  __uiStore: useUIStore,
  __runtimeValidation: runtimeValidation,
  __switchTheme(name: string) {
    const theme = themes.find((one) => one === name);
    if (!theme) return console.log(`Available themes: ${themes.join(', ')}`);
    useUIStore.getState().setShellTheme(theme);
    console.log(`Theme switched to: ${theme}`);
  },
});
