import { useState } from 'react';
import type { BranchSession } from '../branch/branch-session.ts';
import { AuthoringChat } from './AuthoringChat.tsx';
import { PageHost } from './host/page-host.ts';

interface AppEditChatProps {
  appId: string;
  branch: BranchSession;
  /** A hidden chat goes on following its run. */
  hidden: boolean;
}

/** The chat beside an installed app. Its runs change the branch copy. */
export function AppEditChat({ appId, branch, hidden }: AppEditChatProps) {
  const [host] = useState(
    () =>
      new PageHost({
        appId,
        existingApp: true,
        preparePrompt: (prompt) => branch.preparePrompt(prompt),
        onBusy: () => branch.beginRun(),
        onSettled: ({ kind }) => branch.endRun(kind === 'delivered'),
      }),
  );
  return <AuthoringChat host={host} hidden={hidden} />;
}
