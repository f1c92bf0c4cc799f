/*
 * Mounts the foot of a chat, badges and input zone together, on sample data held in shared atoms.
 * Effects copy the preview's controls into the background-task and permission atoms under the
 * sample session's id. The session is read from its own atom, with a fixed sample until one is
 * stored there, and files arrive through a paste hook. The remaining controls go to the input zone
 * as props.
 */
import { CHAT_LAYOUT, cn } from '@velto/ui';
import { useAtomValue, useSetAtom } from 'jotai';
import { useEffect } from 'react';
import { backgroundTasksAtomFamily } from '../../../atoms/sessions/background-tasks.ts';
import { pendingPermissionsAtom } from '../../../atoms/sessions/session-requests.ts';
import { sessionAtomFamily } from '../../../atoms/sessions/sessions.ts';
import { ActiveOptionBadges } from '../../../components/chat/badges/ActiveOptionBadges.tsx';
import { ChatInputZone } from '../../../components/chat/ChatInputZone.tsx';
import { AppShellProvider, useAppShellContext } from '../../../context/AppShellContext.tsx';
import type { PendingPermissionRequest } from '../../../event-processor/index.ts';
import * as samples from '../../samples/composer.ts';
import { SAMPLE_LABELS, withSampleValue } from '../../samples/labels.ts';
import { sampleChat } from '../../samples/sessions.ts';
import { usePastedSamples } from './use-pasted-samples.ts';

const { SAMPLE_SESSION_ID: sessionId } = samples;

/**
 * Fields after the spread win over those of the same name from `sampleChat`.
 */
export const ZONE_CHAT = {
  ...sampleChat([], false),
  sessionStatus: 'in-progress',
  labels: SAMPLE_LABELS.slice(0, 3).map(withSampleValue),
  enabledSourceSlugs: ['github-api', 'linear-api'],
  workingDirectory: samples.PROJECT_FOLDER,
};

/**
 * `sessionId` and `type` come last so that they win over whatever the samples carry. The keys also
 * serve as input modes through `keyof typeof`, so adding a request here adds a mode.
 */
const REQUESTS: Record<'permission' | 'admin_approval', PendingPermissionRequest> = {
  permission: { ...samples.PERMISSION_REQUEST, sessionId },
  admin_approval: { ...samples.PERMISSION_REQUEST, ...samples.ADMIN_APPROVAL, sessionId, type: 'admin_approval' },
};

/** Each fresh composer would otherwise take up the files that were pasted into the one before. */
const NO_STORED_FILES = { hydrateDraftAttachments: async () => [] };

interface InputZonePreviewProps {
  inputMode: 'freeform' | keyof typeof REQUESTS;
  isProcessing: boolean;
  compactMode: boolean;
  showTasks: boolean;
  attachmentCount: number;
  followUpCount: number;
  onSubmit: () => void;
  onStop: () => void;
}

/** The foot of a chat. What is chosen in it goes to the mock server, and comes back as an event of the chat. */
export function InputZonePreview(props: InputZonePreviewProps) {
  // Whatever is not named here stays in `host` and is spread onto the input zone.
  const { inputMode, isProcessing, showTasks, attachmentCount, followUpCount, ...host } = props;
  const shell = useAppShellContext();
  const session = useAtomValue(sessionAtomFamily(sessionId)) ?? ZONE_CHAT;
  const setTasks = useSetAtom(backgroundTasksAtomFamily(sessionId));
  const setRequests = useSetAtom(pendingPermissionsAtom);
  // The atom outlives a change of the control, so switching off has to write an empty list or the
  // former tasks would linger.
  useEffect(() => setTasks(showTasks ? samples.sampleBackgroundTasks : []), [showTasks, setTasks]);
  // Replaces the whole map: empty for 'freeform', otherwise one entry that maps the sample session
  // to a list of one request.
  useEffect(
    () => setRequests(new Map(inputMode === 'freeform' ? [] : [[sessionId, [REQUESTS[inputMode]]]])),
    [inputMode, setRequests],
  );
  // The same count is the key of the input zone, so going from 1 to 2 files mounts a fresh
  // composer instead of adding to the old one.
  usePastedSamples(sessionId, attachmentCount);
  return (
    <AppShellProvider value={{ ...shell, ...NO_STORED_FILES }}>
      <div className="mt-auto overflow-hidden [scrollbar-gutter:stable_both-edges]">
        <div className={cn('mx-auto px-6 max-md:px-2.5', CHAT_LAYOUT.maxWidth)}>
          {!host.compactMode && <ActiveOptionBadges sessionId={sessionId} sessionLabels={session.labels} />}
        </div>
      </div>
      <ChatInputZone
        key={attachmentCount}
        {...host}
        session={{ ...session, isProcessing }}
        followUpItems={samples.SAMPLE_FOLLOW_UPS.slice(0, followUpCount)}
      />
    </AppShellProvider>
  );
}
