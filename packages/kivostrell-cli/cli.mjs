#!/usr/bin/env node
// Only the compile cache is set up here, so that it covers all the rest.
process.getBuiltinModule('node:module').enableCompileCache();
const { main } = await import('./src/main.ts');
process.exitCode = await main(process.argv.slice(2));
