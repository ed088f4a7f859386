// The floating button inside an app's page that opens the chat with the app's own agent.
import { type PostToHost, postToHost } from './host-port.ts';

export const buildInjectedAppAgentFabJS = (appId: string, label: string) =>
  `(${removeButton})(); (${addButton})(${JSON.stringify(appId)}, ${JSON.stringify(label)}, ${postToHost})`;

export const removeInjectedAppAgentFabJS = () => `(${removeButton})()`;

function removeButton(): void {
  document.getElementById('__qv_app_agent_fab__')?.remove();
}

function addButton(appId: string, label: string, post: PostToHost): void {
  const button = document.createElement('button');
  Object.assign(button, { type: 'button', id: '__qv_app_agent_fab__', title: label });
  button.setAttribute('aria-label', label);
  button.setAttribute('data-a2a-app-agent-fab', 'true');
  button.style.cssText = `position: fixed; right: 18px; bottom: 18px; z-index: 2147483646;
    display: grid; place-items: center; width: 46px; height: 46px; padding: 0; cursor: pointer;
    pointer-events: auto; border: 1px solid rgba(0, 0, 0, 0.1); border-radius: 50%; color: #1c1c1e;
    background: rgba(255, 255, 255, 0.78); backdrop-filter: blur(14px);
    box-shadow: 0 6px 20px rgba(0, 0, 0, 0.18)`;
  button.innerHTML = `<svg width="19" height="19" viewBox="0 0 20 20" fill="none" stroke="currentColor"
    stroke-width="1.6" stroke-linejoin="round" aria-hidden="true"><path d="M3 4h14v10H8l-5 3z"/></svg>`;
  button.addEventListener('click', (event) => {
    event.preventDefault();
    event.stopPropagation();
    post({ type: 'qv:app-agent-fab-click', payload: { appId } });
  });
  document.documentElement.append(button);
}
