import { downloadTool, savePdfTool, uploadTool } from './artifact-tools.ts';
import { networkTool } from './network-tool.ts';
import { tabTools } from './tab-tools.ts';

export const productTools = [...tabTools, downloadTool, savePdfTool, uploadTool, networkTool];
