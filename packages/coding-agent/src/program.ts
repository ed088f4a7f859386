#!/usr/bin/env node
// The agent as a program. Only the compile cache is set up here, so that it covers all the rest.
import { enableCompileCache } from 'node:module';

enableCompileCache();
const { runProgram } = await import('./command-line.ts');
process.exitCode = await runProgram(process.argv.slice(2));
