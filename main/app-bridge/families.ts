// The one table of action families. To add one: define its actions in `contracts/app-bridge/actions`,
// write its handlers with `defineFamily`, and list it here.
import { a2aFamily } from './families/a2a.ts';
import { agentFamily } from './families/agent.ts';
import { agentInspectorFamily } from './families/agent-inspector.ts';
import { agentTaskFamily } from './families/agent-tasks.ts';
import { appFileFamily } from './families/app-files.ts';
import { databaseFamily } from './families/database.ts';
import { clipboardFamily, systemFamily } from './families/desktop.ts';
import { deviceFamily } from './families/devices.ts';
import { externalFileFamily } from './families/external-files.ts';
import { feishuFamily } from './families/feishu.ts';
import { fetchFamily } from './families/fetch.ts';
import { modelFamily } from './families/model.ts';
import { notificationFamily } from './families/notifications.ts';
import { officeFamily, speechFamily } from './families/office.ts';
import { pickerFamily } from './families/picker.ts';
import { processFamily } from './families/processes.ts';
import { secretFamily, storageFamily } from './families/storage.ts';
import { webSocketFamily } from './families/web-sockets.ts';
import type { ActionFamily } from './family.ts';

export const ACTION_FAMILIES: readonly ActionFamily[] = [
  systemFamily,
  storageFamily,
  databaseFamily,
  secretFamily,
  appFileFamily,
  externalFileFamily,
  pickerFamily,
  clipboardFamily,
  fetchFamily,
  webSocketFamily,
  notificationFamily,
  modelFamily,
  agentFamily,
  a2aFamily,
  agentTaskFamily,
  processFamily,
  deviceFamily,
  agentInspectorFamily,
  officeFamily,
  speechFamily,
  feishuFamily,
];
