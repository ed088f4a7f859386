// A few ready-made components for app pages, styled with the theme tokens. Every selector is
// wrapped in `:where()`, so that the page's own styles win.
export const toolkitStyles = `
:where(body) {
  font-family: "Inter", system-ui, sans-serif;
  background: var(--kivo-bg-page);
  color: var(--kivo-txt-primary);
}
:where(.kivo-card) {
  padding: 16px;
  border: 1px solid var(--kivo-card-border);
  border-radius: 12px;
  background: var(--kivo-card-bg);
}
:where(.kivo-button) {
  padding: 8px 14px;
  border: 1px solid var(--kivo-interactive-bdr);
  border-radius: 8px;
  background: var(--kivo-interactive-bg);
  color: var(--kivo-interactive-fg);
  font: inherit;
  font-weight: 500;
  cursor: pointer;
}
:where(.kivo-button:hover) { background: var(--kivo-interactive-hover); }
:where(.kivo-button:active) { background: var(--kivo-interactive-active); }
:where(.kivo-button.primary) {
  border-color: transparent;
  background: var(--kivo-agent);
  color: var(--kivo-bg-base);
}
:where(.kivo-button:disabled) { color: var(--kivo-txt-disabled); cursor: default; }
:where(.kivo-input) {
  box-sizing: border-box;
  padding: 8px 12px;
  border: 1px solid var(--kivo-input-bdr);
  border-radius: 8px;
  background: var(--kivo-input-bg);
  color: var(--kivo-txt-primary);
  font: inherit;
}
:where(.kivo-input)::placeholder { color: var(--kivo-txt-placeholder); }
:where(.kivo-button, .kivo-input):focus-visible {
  outline: 3px solid var(--kivo-focus-ring);
  outline-offset: 1px;
}
:where(.kivo-badge) {
  display: inline-block;
  padding: 2px 8px;
  border-radius: 999px;
  background: var(--kivo-agent-bg);
  color: var(--kivo-txt-secondary);
  font-size: 12px;
}
`.trim();
