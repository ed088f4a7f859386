import {
  type FollowupOptions,
  queueSdkAuthoringFollowup,
} from '../../store/authoring/create-session.ts';
import { editApp } from '../sidebar/app-actions.ts';

/** Opens the app's edit chat, which takes the request as soon as it is idle. */
export function requestAppChange(appId: string, request: string, options?: FollowupOptions): void {
  queueSdkAuthoringFollowup(appId, request, options);
  editApp(appId);
}
