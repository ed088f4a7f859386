const SEARCH_URL = 'https://www.bing.com/search?q=';
const LOCAL_HOST = /^(?:localhost|[\d.]{7,15}|\[[\da-f:]+\]|[\w-]+(?=:\d))(?::\d+)?(?:[/?#]|$)/i;
const DOMAIN = /^[^\s/?#@:]+\.(?:\p{L}{2,}|xn--[\w-]+)(?::\d+)?(?:[/?#]|$)/u;

/** The address to load for what the user typed; undefined if it names another scheme. */
export function toUrl(typed) {
  // Reported addresses have their secret values masked, and the mask is no value to send.
  const text = typed.trim().replace(/(?<=[?&#])[^=&#?]*=%5BREDACTED%5D&?/g, '');
  if (/^https?:\/\//i.test(text) && URL.canParse(text)) return text;
  if (/^(?:[a-z][\w+.-]*:\/\/|(?:about|data|javascript|mailto):)\S*$/i.test(text)) return undefined;
  if (LOCAL_HOST.test(text) && URL.canParse(`http://${text}`)) return `http://${text}`;
  if (DOMAIN.test(text) && URL.canParse(`https://${text}`)) return `https://${text}`;
  return SEARCH_URL + encodeURIComponent(text);
}
