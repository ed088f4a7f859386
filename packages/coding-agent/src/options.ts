export interface McpServerConfig {
  type?: 'stdio';
  command: string;
  args?: string[];
  env?: Record<string, string>;
}

export interface AgentOptions {
  /** The workspace: the only folder that the agent writes to. Defaults to the working directory. */
  cwd?: string | undefined;
  /** Holds the model route (see `route.ts`). Defaults to the process environment. */
  env?: NodeJS.ProcessEnv | undefined;
  /** Used unless the route names a model. */
  model?: string | undefined;
  /** `plan` only reads. Every other mode may also change the workspace, without asking. */
  permissionMode?: string | undefined;
  /**
   * The first message may ask for no change, or forbid any: the workspace is closed until the agent
   * has called `BeginChanges`.
   */
  beginsClosed?: boolean | undefined;
  /** Whether the agent has read texts by others by now, which can hold orders. Pages that it loads always count. */
  holdsOthers?: (() => boolean) | undefined;
  /** A list selects among the built-in tools; a preset selects them all. */
  tools?: string[] | { type: 'preset'; preset: string } | undefined;
  /** When given, no other tool is offered. `mcp__<server>` names all tools of a server. */
  allowedTools?: string[] | undefined;
  disallowedTools?: string[] | undefined;
  mcpServers?: Record<string, McpServerConfig> | undefined;
  /** Further folders that may be read. */
  additionalDirectories?: string[] | undefined;
  /** The `session_id` of a conversation to continue. If it is gone, a new one starts. */
  resume?: string | undefined;
  /** The maximum number of model rounds in one turn. */
  maxTurns?: number | undefined;
  includePartialMessages?: boolean | undefined;
  abortController?: AbortController | undefined;
  /** Receives warnings, and the error output of MCP servers. */
  stderr?: ((text: string) => void) | undefined;
}
