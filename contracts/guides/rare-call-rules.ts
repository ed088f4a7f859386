// What an app has to know before it makes calls that few apps need. It goes with those calls.

const ASKING =
  'The user is asked before each new device or address, so start from a button and show a refusal.';

const REPLIES =
  'The calls answer `{ ok: true, data }` or `{ ok: false, code, hint }`. Poll `drain` or `snapshot`';

export const AGENT_RULES = `\
\`agent.schedule\` is for a set time, such as a reminder each morning, and for work that needs the agent. What the page can do by itself every so often costs nothing with \`background:wake\`. Subscribe to the results as the script starts, before any \`await\`, and show them with \`kivostrell.notification.show\` too: the app may be closed.`;

export const DEVICE_RULES = `\
${ASKING}

- Serial, USB and HID: declare \`serial\`, \`usb\` or \`hid\`, and use \`navigator.serial\`, \`navigator.usb\` or \`navigator.hid\`. Pass filters: the first match is offered. Their events \`connect\` and \`disconnect\` arrive as usual, and a HID report's id stays its first byte.
- ${REPLIES}; Bluetooth events also arrive as the window event \`kivostrell:event\`.`;

export const NETWORK_RULES = `\
${ASKING}

- ${REPLIES}; WebRTC events also arrive as the window event \`kivostrell:event\`.
- A socket to this computer needs \`local_network\`, any other \`lan_socket\`. Never sweep a network: the 16th host in 30 s blocks the app for 5 minutes.
- To accept WebSockets, declare \`lan_listen\` and \`"listen_ports": [8080]\`. \`await kivostrell.ws.listen({ port })\` gives a server with \`onConnection\` and \`close\`; a connection has \`onMessage\`, \`send\` and \`close\`.`;

export const SHARING_RULES = `\
Who opens an app through a share link lacks its database, the ready-made libraries and all calls but \`storage\`, whose entries last as long as their tab. So such an app keeps its data in one object, the state. All visitors of the link have it in common, and the page follows their changes. On the desktop the app has a state of its own, so its user opens the link too.

\`\`\`js
QV.subscribe(draw); // Gets the state after every change, also by others.
initState({ items: [] }).then(draw, showError); // Loads what was saved.

const addItem = (name) =>
  mutateState(({ items }) => ({ items: [...items, { id: crypto.randomUUID(), name, isBought: false }] }));
const setBought = (id, isBought) =>
  mutateState(({ items }) => ({ items: items.map((item) => (item.id === id ? { ...item, isBought } : item)) }));
\`\`\`

- Give each entry such an \`id\`, never a counted number: two people who add at once would give the same one, and one entry would be lost. Of a number that both change, only steps of one add up: keep points and amounts as entries, and sum them.
- What only one can have, such as a seat or a time, is an entry that names it in its \`id\` (\`{ id: 'A1', who, phone }\`), added as it is taken. Of two who take it at once, the first keeps it: look into the state that \`await mutateState(…)\` answers, and tell the other.
- Change the state only so, with new lists, and work with its latest lists. \`mutateState\` saves, and throws if that fails. With bad reception it answers minutes later: empty the form before you wait for it, or a second press adds the entry twice, and put the text back if it throws.
- The state has room for 4 MB, and whoever opens the app loads all of it. So scale pictures to some 30 KB (a canvas, \`toDataURL('image/jpeg')\`). What has no room disappears again, and \`mutateState\` throws: show the message.
- Nothing in the state is secret: each visitor can read all of it, also what the page hides, such as a survey's answers behind a code. Tell a user who wants something kept from visitors.
- The state stays when the sharing ends, and a new link shows it again. Where groups follow each other, such as classes, add a button that empties it, and ask first.
- \`draw\` must not disturb what somebody is typing.
- Declare the capability \`storage\` and \`"sharing": { "share_mode": "collab" }\`.
- If the app has had a database, keep it and copy its rows into the state once. Visitors get a refusal there, which is no error.`;

export const PROGRAM_RULES = `\
Declare each one in the manifest, as in \`"binaries": [{ "name": "git", "source": "system" }]\`; no other runs. It gets \`command\` (that name) and \`args\`, without a shell, in the app's own files folder. All of them end when the app is closed. The user is asked once, before the first one runs; after a refusal the call answers \`PERMISSION_DENIED\`.

- To wait for the result (capability \`host.process.spawn\`): \`kivostrell.invoke('host.process.spawn', { command, args, timeout })\` answers \`{ ok, exitCode, stdout, stderr }\`.
- To watch it (\`host.process.stream\`): \`kivostrell.processStream.spawn({ command, args })\` answers a \`threadId\`. \`processStream.onEvent(threadId, listener)\` then delivers \`{ type: 'stdout' | 'stderr', chunk }\`, and finally \`{ type: 'exit', exitCode }\` or \`{ type: 'spawn_error', message }\`.
- For a server (\`host.process.daemon\`): invoke \`host.process.daemon.spawn\`, which answers a \`daemonId\` for \`host.process.daemon.kill\`. After a reload of the page it answers \`ALREADY_RUNNING\`. With \`"process_lifecycle": { "ready_condition": { "port_check": 8123 } }\` in the manifest, the window event \`kivostrell:event\` reports \`host.process.daemon.ready\`.`;
