/*
 * Lays out the strip of controls under the message field. Context controls come first, then a
 * flexible gap, usage, model and dictation, and last the buttons to stop and send. Most controls
 * appear only if the owner passed the matching callback, so the props decide what a given composer
 * offers. Text, files, chosen sources and sending belong to the shared composer object, which the
 * buttons call; the toolbar keeps no state itself.
 */
import { takeFocus } from '@velto/ui/focus';
import { cn, IconButton } from '@velto/ui';
import { ArrowUp, LayoutGrid, PencilLine, Square } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { isMac } from '../../../lib/platform.ts';
import type { FreeFormInputProps } from '../composer/composer-props.ts';
import type { Composer } from '../composer/use-composer.ts';
import { DictationButton } from '../dictation/DictationButton.tsx';
import { CompactModelSelector } from '../models/CompactModelSelector.tsx';
import { ConnectModelButton } from '../models/ConnectModelButton.tsx';
import { useOptionalAppShellContext } from '../../../context/AppShellContext.tsx';
import { ModelMenu } from '../models/ModelMenu.tsx';
import { SourcesBadge } from '../selectors/SourcesBadge.tsx';
import {
  CompactWorkingDirectorySelector,
  WorkingDirectorySelector,
} from '../working-directory/WorkingDirectorySelector.tsx';
import { AttachControl } from './AttachControl.tsx';
import { ContextUsageBadge } from './ContextUsageBadge.tsx';
import { ModeControl } from './ModeControl.tsx';
import { ToolbarStatusSlot } from './ToolbarStatusSlot.tsx';

type ToolbarProps = FreeFormInputProps & { composer: Composer };

/**
 * The composer's sources are renamed because the props carry a list of the same name: that one
 * holds what can be chosen, this one the chosen slugs and their toggle.
 */
function ContextControls({ composer: { root, files, sources: selection, goOnWriting }, ...props }: ToolbarProps) {
  const { t } = useTranslation();
  // Without a mode from the owner the control shows "ask". Missing sources count as an empty list,
  // which leaves the badge out.
  const { compactMode, permissionMode = 'ask', onPermissionModeChange, onWorkingDirectoryChange, sources = [] } = props;
  // Chosen by mode but given the same props, so both selectors have to accept them all.
  const FolderSelector = compactMode ? CompactWorkingDirectorySelector : WorkingDirectorySelector;
  return (
    <>
      {onPermissionModeChange && (
        <ModeControl
          composer={root.ref}
          isCompact={compactMode}
          modes={props.permissionModes}
          permissionMode={permissionMode}
          onPermissionModeChange={onPermissionModeChange}
        />
      )}
      {!props.hideAttachments && (
        <AttachControl
          disabled={props.disabled}
          onFiles={(chosen) => {
            // The files are added before writing goes on. Paths from the app's own browsers skip
            // this handler and go straight to the composer.
            files.add(chosen);
            goOnWriting();
          }}
          onPaths={files.attachByPath}
        />
      )}
      {props.onSelectFromCatalog && (
        <IconButton icon={<LayoutGrid />} label={t('composer.selectFromCatalog')} onClick={props.onSelectFromCatalog} />
      )}
      {props.onManualEdit && (
        <IconButton icon={<PencilLine />} label={t('composer.editManually')} onClick={props.onManualEdit} />
      )}
      {props.onSourcesChange && !props.hideSourceSelector && sources.length > 0 && (
        <SourcesBadge
          sources={sources}
          selectedSlugs={selection.slugs}
          onToggleSlug={selection.toggle}
          compactMode={compactMode}
          isExpanded={props.isEmptySession}
        />
      )}
      {onWorkingDirectoryChange && (
        <FolderSelector
          isEmptySession={props.isEmptySession}
          workingDirectory={props.workingDirectory}
          sessionFolderPath={props.sessionFolderPath}
          workspaceId={props.workspaceId}
          onWorkingDirectoryChange={onWorkingDirectoryChange}
        />
      )}
    </>
  );
}

/**
 * While the agent works, both buttons can stand side by side, and the second is then labelled as
 * queueing. The Escape hint depends on whether the armed flag was passed at all: false still shows
 * it, undefined doesn't.
 */
function SendControls({ composer, isProcessing, isEscapeArmed, onStop, sendMessageKey }: ToolbarProps) {
  const { t } = useTranslation();
  // Shown only if sending needs the modifier; otherwise the hint is the plain Enter sign.
  const modifier = isMac ? '⌘' : 'Ctrl';
  return (
    <>
      {isProcessing && onStop && (
        <IconButton
          data-in-passing
          icon={<Square className="size-3! fill-current" strokeWidth={0} />}
          label={t('chat.stop')}
          hotkey={isEscapeArmed === undefined ? undefined : 'Esc Esc'}
          className="text-foreground ring-line-strong ring-1 ring-inset"
          onClick={() => {
            // Stopping comes first, then the composer is told to go on, so one press both ends the
            // run and returns to the message.
            onStop();
            composer.goOnWriting();
          }}
        />
      )}
      <IconButton
        icon={<ArrowUp strokeWidth={2.25} />}
        label={t(isProcessing ? 'chat.queueMessage' : 'common.send')}
        hotkey={sendMessageKey === 'cmd-enter' ? `${modifier} ↵` : '↵'}
        disabled={!composer.canSend}
        className="bg-foreground text-background hover:bg-foreground hover:text-background rounded-md hover:opacity-88 disabled:opacity-25"
        onClick={() => void composer.submit()}
      />
    </>
  );
}

/**
 * Collapsed, the first group is hidden by a class rather than left out. Its controls stay mounted,
 * so they keep their state, and the key that cycles the modes keeps working. The send controls
 * stand outside that group and remain visible.
 */
export function ComposerToolbar(props: ToolbarProps) {
  const { compactMode, onModelChange, isCollapsedInCompact, composer } = props;
  // Only a known, empty list counts as no connection. Outside the app shell the optional chain
  // gives undefined, which differs from 0, so the model picker is offered there instead of the
  // button to connect.
  const hasConnection = useOptionalAppShellContext()?.llmConnections.length !== 0;
  // Used purely as a condition. In compact mode the picker also needs its own flag, so a compact
  // toolbar may show none even though the model can be changed.
  const picksModel = hasConnection && onModelChange;
  // Collapsed, it keeps the way to stop the agent, at the end of the strip.
  const layout = isCollapsedInCompact
    ? 'absolute right-2.5 bottom-2'
    : '@container/toolbar relative px-2.5 pt-1 pb-2.5';
  return (
    <div
      // Where a request was answered a moment ago, one press too many would open the menu of the modes, and choose there.
      className={cn('in-data-returning:no-hasty-clicks flex items-center gap-1 max-[400px]:gap-0', layout)}
      onMouseDown={(event) => {
        // Presses on the buttons bubble up to here and must keep their own effect. The gap between
        // the groups ignores the pointer, so a press on it has the strip itself as its target and
        // passes this check.
        if (event.target !== event.currentTarget) return;
        // The frame looks like one field: a click beside the buttons is meant for the text.
        event.preventDefault();
        // The default had to be cancelled first: the browser moves the focus after this handler,
        // which would take it from the field again.
        takeFocus(composer.field.current);
      }}
    >
      <div className={isCollapsedInCompact ? 'hidden' : 'contents'}>
        <ContextControls {...props} />
        <span className="pointer-events-none min-w-0 flex-1" />
        <ContextUsageBadge {...props} />
        {onModelChange && !hasConnection && <ConnectModelButton />}
        {picksModel && !compactMode && <ModelMenu {...props} />}
        {picksModel && compactMode && props.enableCompactModelPicker && <CompactModelSelector {...props} />}
        {!props.disabled && <DictationButton {...composer.dictation} />}
      </div>
      {!props.hideSend && <SendControls {...props} />}
      <ToolbarStatusSlot
        sessionId={isCollapsedInCompact ? undefined : props.sessionId}
        showEscapeOverlay={Boolean(props.isEscapeArmed) && !isCollapsedInCompact}
      />
    </div>
  );
}
