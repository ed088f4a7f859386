import { statSync } from 'node:fs';
import { z } from 'zod';
import { findSyntaxErrors } from '../files/syntax-errors.ts';
import { locate, mainChatId, mayRead } from './places.ts';
import { defineTool, failed, shorten } from './tool.ts';

export const syntaxTool = defineTool({
  name: 'check_syntax',
  description:
    'Checks a whole app, or one file of it: scripts, JSON, pages, the manifest and missing files.',
  phase: 'verifying',
  input: z.object({ path: z.string().default('.') }),
  async run({ path }, call) {
    const place = await locate(path, call);
    if (!mayRead(place, call)) return failed(`${path} lies outside the app.`);
    const target = place.absolutePath;
    const found = statSync(target, { throwIfNoEntry: false });
    if (!found) return failed(`There is no file ${path}.`);
    const { errors, checked } = await findSyntaxErrors(target);
    // Package validation only applies when the whole app is checked.
    const isApp = place.app?.relativePath === '' && place.app.appId !== mainChatId;
    if (isApp) errors.push(...((await call.host.findAppErrors?.(target)) ?? []));
    if (errors.length > 0) return failed(shorten(errors.join('\n')));
    if (checked.length === 0) {
      return failed(`Nothing was checked: ${path} has no script, JSON or HTML file of up to 2 MB.`);
    }
    return `No errors in ${checked.join(', ')}.`;
  },
});
