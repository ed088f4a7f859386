import {
  type PromptAttachment,
  queueSdkAuthoringFollowup,
} from '../../store/authoring/create-session.ts';
import { editApp } from '../sidebar/app-actions.ts';

/** Opens the app's edit chat, which takes the request as soon as it is idle. */
export function requestAppChange(
  appId: string,
  request: string,
  attachments?: PromptAttachment[],
): void {
  queueSdkAuthoringFollowup(appId, request, attachments);
  editApp(appId);
}
