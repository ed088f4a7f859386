import { createApp } from './app.ts';
import { readServerConfig } from './server/config.ts';
import { createServerContext } from './server/context.ts';
import { runServer } from './server/lifecycle.ts';

const context = createServerContext(readServerConfig(process.env));
await runServer(context, createApp(context));
