/*
 * Runs the chat composer under playground controls, once with its features switchable and
 * otherwise in fixed setups for the tasks bar and for permission requests. Numeric controls such
 * as the label count seed local state, which the user can then alter in the composer until the
 * number changes again. Background tasks travel through an atom of the sample session, recent
 * folders through storage and files through a paste hook. The fixed setups log most interactions
 * instead of acting on them.
 */
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { Markdown, UserMessageBubble } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { ShieldQuestion } from 'lucide-react';
import { useEffect, useMemo, useState, type ReactNode } from 'react';
import { backgroundTasksAtomFamily } from '../../../atoms/sessions/background-tasks.ts';
import { InputContainer, type InputContainerProps } from '../../../components/chat-input/InputContainer.tsx';
import { ActiveOptionBadges } from '../../../components/chat/badges/ActiveOptionBadges.tsx';
import { Button } from '../../../components/ui/button.tsx';
import { AppShellProvider, useAppShellContext } from '../../../context/AppShellContext.tsx';
import { KEYS, set } from '../../../lib/storage.ts';
import { mockStatuses } from '../../samples/board.ts';
import * as samples from '../../samples/composer.ts';
import { SAMPLE_LABELS, withSampleValue } from '../../samples/labels.ts';
import { PLAYGROUND_WORKSPACE } from '../../samples/workspace.ts';
import { log } from '../log.ts';
import { usePastedSamples } from './use-pasted-samples.ts';

const { firstOf, SAMPLE_SESSION_ID: sessionId } = samples;

/**
 * `undefined` is a deliberate entry that leaves the composer without a structured request. The
 * samples are built once at load, so a mode keeps the same object from render to render.
 */
const REQUESTS = {
  freeform: undefined,
  permission: samples.mockPermissionRequest(),
  settings_change: samples.mockSettingsChange(),
  admin_approval: { type: 'admin_approval', data: samples.ADMIN_APPROVAL },
} as const;
const logResponse = log('Structured response:');

const ChatFoot = ({ children }: { children: ReactNode }) => (
  <div className="mx-auto flex size-full max-w-240 flex-col justify-end gap-1 p-4">{children}</div>
);

/** State that starts anew whenever the number that it is made from changes. */
function useStateFrom<Value>(count: number, make: (count: number) => Value) {
  // Holds a value only after a change by hand, together with the count it was made under;
  // undefined means that the value from `make` is in use.
  const [changed, setChanged] = useState<{ count: number; value: Value }>();
  // Setting state during render makes React throw away this pass and render again at once, so the
  // outdated value returned below never reaches the screen. The condition prevents a loop, as it
  // fails once the state is cleared. For example, a label removed at count 3 is stored as `{
  // count: 3, value }`; moving to 5 drops it and `make(5)` takes over.
  if (changed && changed.count !== count) setChanged(undefined);
  // Until a change is made, `make` runs on every render, so it should be cheap and free of side
  // effects.
  return [changed ? changed.value : make(count), (value: Value) => setChanged({ count, value })] as const;
}

function Badges(props: { showTasks: boolean; labels?: string[]; onLabelsChange?: (labels: string[]) => void }) {
  const { showTasks, labels, onLabelsChange } = props;
  const shell = useAppShellContext();
  const setTasks = useSetAtom(backgroundTasksAtomFamily(sessionId));
  // The previews here share one session id and so one atom; writing an empty list clears what
  // another preview left behind.
  useEffect(() => setTasks(showTasks ? samples.sampleBackgroundTasks : []), [showTasks, setTasks]);
  // Replaces the shell's label handler so that edits made in the badges land in the caller's
  // state. A caller without `onLabelsChange` simply drops them.
  const withOwnLabels = useMemo<typeof shell>(
    () => ({ ...shell, onSessionLabelsChange: (_, entries) => onLabelsChange?.(entries) }),
    [shell, onLabelsChange],
  );
  return (
    <AppShellProvider value={withOwnLabels}>
      <ActiveOptionBadges sessionId={sessionId} sessionLabels={labels} />
    </AppShellProvider>
  );
}

/**
 * Each name becomes a boolean prop with `show` in front, such as `showTasks`, so adding to this
 * union also adds a required switch to the props below.
 */
type Feature =
  | 'OptionBadges'
  | 'Tasks'
  | 'Labels'
  | 'Statuses'
  | 'Sources'
  | 'WorkingDirectory'
  | 'Attachments'
  | 'FollowUps';

interface PlaygroundProps
  extends
    InputContainerProps,
    Record<`show${Feature}`, boolean>,
    Record<`${'label' | 'source' | 'attachment' | 'followUp'}Count`, number> {
  inputMode: keyof typeof REQUESTS;
  seedRecentDirs: boolean;
  recentDirScenario: samples.RecentDirScenario;
}

export function InputContainerPlayground(props: PlaygroundProps) {
  const { seedRecentDirs, recentDirScenario, labelCount, sourceCount } = props;
  const [applied, setApplied] = useStateFrom(labelCount, (count) => firstOf(SAMPLE_LABELS, count).map(withSampleValue));
  // At most two sources start out enabled, so a count of 4 leaves the others listed but switched
  // off.
  const [enabled, setEnabled] = useStateFrom(sourceCount, (count) =>
    firstOf(samples.mockSources, Math.min(count, 2)).map(({ config }) => config.slug),
  );
  // Stored under the playground workspace's id, which has to be the `workspaceId` that the
  // composer gets below.
  useEffect(() => {
    if (seedRecentDirs)
      set(KEYS.recentWorkingDirs, samples.getRecentDirsForScenario(recentDirScenario), PLAYGROUND_WORKSPACE.id);
  }, [seedRecentDirs, recentDirScenario]);
  const labels = useMemo(() => firstOf(SAMPLE_LABELS, labelCount), [labelCount]);
  const sources = useMemo(() => firstOf(samples.mockSources, sourceCount), [sourceCount]);
  // Switching attachments on gives at least one file, even at a count of 0; switching them off
  // gives none, whatever the count.
  const fileCount = props.showAttachments ? Math.max(1, props.attachmentCount) : 0;
  usePastedSamples(sessionId, fileCount);
  // An applied label is either a bare id or `id::value`, so only the part before `::` is compared.
  // Adding `a` while `a::1` is applied removes the old entry and appends `a`, which keeps one
  // entry per id.
  const addLabel = (id: string) => setApplied([...applied.filter((entry) => entry.split('::')[0] !== id), id]);
  // Later spreads win, so the raw props come first and the feature switches adjust them. Spreading
  // `false` adds nothing, which is how a disabled feature leaves its props out. The working
  // directory is instead set to undefined explicitly, because `props` may already carry one.
  return (
    <ChatFoot>
      {props.showOptionBadges && (
        <Badges showTasks={props.showTasks} labels={props.showLabels ? applied : []} onLabelsChange={setApplied} />
      )}
      <InputContainer
        key={fileCount}
        {...props}
        sessionId={sessionId}
        workspaceId={PLAYGROUND_WORKSPACE.id}
        structuredInput={REQUESTS[props.inputMode]}
        enableCompactModelPicker={props.compactMode}
        {...(props.showLabels && { labels, sessionLabels: applied, onLabelAdd: addLabel })}
        {...(props.showStatuses && { sessionStatuses: mockStatuses })}
        {...(props.showSources && { sources, enabledSourceSlugs: enabled, onSourcesChange: setEnabled })}
        {...(props.showFollowUps && { followUpItems: firstOf(samples.SAMPLE_FOLLOW_UPS, props.followUpCount) })}
        {...(!props.showWorkingDirectory && { workingDirectory: undefined, onWorkingDirectoryChange: undefined })}
      />
    </ChatFoot>
  );
}

/**
 * The permission mode is the one setting that really changes here; the other handlers log, so the
 * model, sources and folder stay as fixed below.
 */
function FixedInput(request: Pick<InputContainerProps, 'structuredInput' | 'onStructuredResponse'>) {
  const [mode, setMode] = useState<PermissionMode>('ask');
  return (
    <InputContainer
      {...request}
      sessionId={sessionId}
      placeholder="Message Velto..."
      currentModel="claude-sonnet-4-6"
      permissionMode={mode}
      sources={samples.mockSources}
      enabledSourceSlugs={['github-api', 'local-files']}
      workingDirectory={samples.PROJECT_FOLDER}
      onPermissionModeChange={setMode}
      onSubmit={log('Message submitted:')}
      onModelChange={log('Model changed to:')}
      onSourcesChange={log('Sources changed:')}
      onWorkingDirectoryChange={log('Working directory changed:')}
      onStop={log('Stop requested')}
    />
  );
}

export const ActiveTasksBarContext = () => (
  <ChatFoot>
    <div className="flex flex-1 flex-col gap-4 overflow-y-auto">
      <UserMessageBubble content="Can you explore the codebase structure and analyze the API endpoints?" />
      <Markdown>
        {
          "I'll explore the codebase and analyze the API endpoints. Let me start by running a background task to search for API route definitions..."
        }
      </Markdown>
    </div>
    <Badges showTasks />
    <FixedInput />
  </ChatFoot>
);

export function PermissionInputToggle(props: {
  autoToggle: boolean;
  autoToggleInterval: number;
  useLongCommand: boolean;
}) {
  const { autoToggle, autoToggleInterval, useLongCommand } = props;
  const [isAsking, setAsking] = useState(false);
  // Any change of the switch or the interval runs the cleanup first, so two timers never overlap.
  // Switching off leaves the view as it was.
  useEffect(() => {
    if (!autoToggle) return undefined;
    // The updater form reads the latest value, so `isAsking` need not be a dependency; as one, it
    // would restart the timer at every flip.
    const timer = setInterval(() => setAsking((before) => !before), autoToggleInterval);
    return () => clearInterval(timer);
  }, [autoToggle, autoToggleInterval]);
  // Keeps one request object per command length, so each flip shows the same request again instead
  // of a newly built one.
  const request = useMemo(
    () => samples.mockPermissionRequest(useLongCommand ? samples.LONG_COMMAND : undefined),
    [useLongCommand],
  );
  return (
    <ChatFoot>
      <div className="mb-2 flex items-center gap-2">
        <Button size="sm" variant={isAsking ? 'default' : 'outline'} onClick={() => setAsking(true)}>
          <ShieldQuestion />
          Show Permission
        </Button>
        <Button size="sm" variant={isAsking ? 'outline' : 'default'} onClick={() => setAsking(false)}>
          Show Input
        </Button>
        <span className="text-muted ml-auto text-sm">Current: {isAsking ? 'Permission Banner' : 'Input View'}</span>
      </div>
      <FixedInput
        structuredInput={isAsking ? request : undefined}
        onStructuredResponse={(response) => {
          logResponse(response);
          // An answer returns to the plain input just as the second button does; with the timer
          // running, its next tick brings the request back.
          setAsking(false);
        }}
      />
    </ChatFoot>
  );
}
