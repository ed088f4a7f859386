import { followSystemProxy } from '@kivostrell/coding-agent/system-proxy';
import { createApp } from './app.ts';
import { readServerConfig } from './server/config.ts';
import { createServerContext } from './server/context.ts';
import { runServer } from './server/lifecycle.ts';

followSystemProxy();
const context = createServerContext(readServerConfig(process.env));
await runServer(context, createApp(context));
