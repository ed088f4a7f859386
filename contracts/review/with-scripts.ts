/** Minified files are third-party libraries, which the agent cannot repair. */
export const isOwnScript = (path: string) => /(?<!\.min)\.m?js$/.test(path);

/** The scans read pages, so an app's script files are appended as script elements. */
export const withScripts = (page: string, scripts: string[]) =>
  page +
  scripts
    .map((code) => `\n<script>${code.replace(/<\/script/gi, '<\\/script')}\n</script>`)
    .join('');
