// Base64 data URLs. The content can be many megabytes, so only the header is matched.

export function parseDataUrl(
  url: string | null | undefined,
): { mediaType: string; base64: string } | null {
  const head = /^data:([^;]+);base64,/.exec(url ?? '');
  return head?.[1] ? { mediaType: head[1], base64: (url ?? '').slice(head[0].length) } : null;
}

/** Also accepts a missing media type, or one with parameters like `text/plain;charset=utf-8`. */
function base64FromDataUrl(url: string | null | undefined): string | null {
  const head = /^data:[^,]*;base64,/.exec(url ?? '');
  return head ? (url ?? '').slice(head[0].length) : null;
}

/** Empty for an empty file. */
export function readAsBase64(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(base64FromDataUrl(String(reader.result)) ?? '');
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

/** Undefined if it is not base64. */
export function decodeBase64(data: string): Uint8Array<ArrayBuffer> | undefined {
  try {
    return Uint8Array.from(atob(data), (character) => character.charCodeAt(0));
  } catch {
    return undefined;
  }
}
