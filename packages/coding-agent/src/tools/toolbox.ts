import { noting } from '../known-files.ts';
import type { AgentOptions } from '../options.ts';
import { bashTool } from './bash.ts';
import { beginChangesTool } from './begin-changes.ts';
import {
  documentTools,
  editTool,
  globTool,
  grepTool,
  listTool,
  multiEditTool,
  readTool,
  writeTool,
} from './files.ts';
import type { AgentTool } from './tool.ts';
import { webFetchTool } from './web-fetch.ts';

const writingTools = [beginChangesTool, writeTool, editTool, multiEditTool];
const builtInTools = [
  bashTool,
  readTool,
  ...documentTools,
  ...writingTools,
  globTool,
  grepTool,
  listTool,
  webFetchTool,
];

/** The tools that the model is offered, by name. A call of any other tool fails. */
export function selectTools(
  { tools, allowedTools, disallowedTools = [] }: AgentOptions,
  isReadOnly: boolean,
  mcpTools: AgentTool[],
): Map<string, AgentTool> {
  const builtIn = builtInTools
    .filter((tool) => !(isReadOnly && writingTools.includes(tool)))
    .filter((tool) => !Array.isArray(tools) || isListed(tool, tools));
  const offered = [...builtIn, ...mcpTools]
    .filter((tool) => !allowedTools || isListed(tool, allowedTools))
    .filter((tool) => !isListed(tool, disallowedTools));
  return new Map(offered.map((tool) => [tool.definition.name, noting(tool)]));
}

const isListed = ({ definition: { name } }: AgentTool, list: string[]) =>
  list.some((entry) => name === entry || name.startsWith(`${entry}__`));
