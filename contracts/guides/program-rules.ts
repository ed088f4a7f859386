// What an app has to know before it runs programs. It goes with the calls for that, which few apps need.
export const PROGRAM_RULES = `\
Declare each one in the manifest, as in \`"binaries": [{ "name": "git", "source": "system" }]\`; no other runs. It gets \`command\` (that name) and \`args\`, without a shell, in the app's own files folder. All of them end when the app is closed. The user is asked once, before the first one runs; after a refusal the call answers \`PERMISSION_DENIED\`.

- To wait for the result (capability \`host.process.spawn\`): \`kivostrell.invoke('host.process.spawn', { command, args, timeout })\` answers \`{ ok, exitCode, stdout, stderr }\`.
- To watch it (\`host.process.stream\`): \`kivostrell.processStream.spawn({ command, args })\` answers a \`threadId\`. \`processStream.onEvent(threadId, listener)\` then delivers \`{ type: 'stdout' | 'stderr', chunk }\`, and finally \`{ type: 'exit', exitCode }\` or \`{ type: 'spawn_error', message }\`.
- For a server (\`host.process.daemon\`): invoke \`host.process.daemon.spawn\`, which answers a \`daemonId\` for \`host.process.daemon.kill\`. After a reload of the page it answers \`ALREADY_RUNNING\`. With \`"process_lifecycle": { "ready_condition": { "port_check": 8123 } }\` in the manifest, the window event \`kivostrell:event\` reports \`host.process.daemon.ready\`.`;
