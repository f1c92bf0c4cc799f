/*
 * Lets the user say what should change in a piece of configuration and passes it to an agent, with
 * the conversation shown in a floating popover. The hook holds whether it is open and decides
 * where a message goes: into the edit session, or by link to an ordinary chat. The component draws
 * this, giving the chat's reported height to the panel and letting the session's state drive the
 * backdrop. Closing runs through one function, so a finished session is forgotten whichever way
 * the popover goes.
 */
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { cn, type Align, type Side, type TriggerElement } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { useState, type ComponentProps } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { pendingPermissionsAtom } from '../../atoms/sessions/session-requests.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { announceSettingsChange } from '../../lib/settings-changes.ts';
import { ChatDisplay } from '../chat/ChatDisplay.tsx';
import { Button } from '../ui/button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../ui/popover.tsx';
import type { EditContext } from './edit-config.ts';
import { buildEditLink, buildEditPrompt, type EditPrompt } from './edit-prompt.ts';
import { EditPanel } from './EditPanel.tsx';
import { useEditSession } from './use-edit-session.ts';

export { getEditConfig, type EditKind } from './edit-config.ts';

interface EditPopoverProps extends Pick<
  CreateSessionOptions,
  'model' | 'systemPromptPreset' | 'permissionMode' | 'workingDirectory'
> {
  trigger: TriggerElement;
  context: EditContext;
  example?: string;
  displayLabel?: string;
  secondaryAction?: { label: string; filePath: string };
  side?: Side;
  align?: Align;
  modal?: boolean;
  onSelectFromCatalog?: () => void;
  onManualEdit?: () => void;
  /** False hands the request to an ordinary new chat. */
  inlineExecution?: boolean;
  /** Opens it without its trigger, each time that this is another value. */
  openRequest?: object;
  /** What its trigger already says. It is sent on opening, unless that conversation is under way. */
  firstMessage?: string;
}

/**
 * Props come after the defaults, so a caller can change variant or size, but the text stays,
 * because children written in JSX win over a children prop.
 */
export function EditButton(props: ComponentProps<typeof Button>) {
  const { t } = useTranslation();
  return (
    <Button variant="ghost" size="sm" {...props}>
      {t('common.edit')}
    </Button>
  );
}

function useEditPopover(props: EditPopoverProps) {
  const {
    context,
    displayLabel,
    inlineExecution = true,
    firstMessage,
    permissionMode = 'ask',
    workingDirectory,
    systemPromptPreset,
  } = props;
  const shell = useAppShellContext();
  const [open, setOpen] = useState(false);
  const [request, setRequest] = useState<object>();
  // State set while rendering makes React render again at once, before the closed popover is
  // painted. Remembering the object stops this from repeating. Objects are compared by identity,
  // so the caller must keep the same one between its renders, or a closed popover would open
  // again.
  if (props.openRequest && props.openRequest !== request) {
    setRequest(props.openRequest);
    setOpen(true);
  }
  const options = { model: props.model, permissionMode, workingDirectory, systemPromptPreset };
  // One string for the edit session, for sendFrom and for the chat's draft; all three must get the
  // same one to belong together.
  const subject = `edit ${context.label} ${context.filePath}`;
  const edit = useEditSession(subject, options);
  // Nothing here knows what the agent has changed, so the announcement is made on each closing,
  // even if no message was sent.
  const close = () => {
    setOpen(false);
    edit.forgetIfDone();
    announceSettingsChange();
  };
  // The link names a model only if the caller set one; otherwise the && yields undefined, whatever
  // edit.model holds. The popover closes after openUrl has resolved, so it stays open if that
  // fails.
  const hand = async (prompt: EditPrompt) => {
    if (inlineExecution) return edit.send(prompt);
    await desktopApi().openUrl(buildEditLink(prompt, { ...options, model: props.model && edit.model }));
    close();
  };
  // sendFrom gets the words as typed, while the prompt built from them and the context is made
  // only when its callback runs.
  const send = (message: string) =>
    void shell.sendFrom(subject, message, undefined, () => hand(buildEditPrompt(context, message, displayLabel)));
  const show = () => {
    setOpen(true);
    if (firstMessage && !edit.isUnfinished) send(firstMessage);
  };
  // Gives back a handler instead of acting at once, so that what the action opens isn't met by a
  // popover still standing open.
  const closingFirst = (action: () => void) => () => {
    close();
    action();
  };
  return {
    open,
    show,
    close,
    closingFirst,
    send,
    subject,
    session: edit.session,
    isUnfinished: edit.isUnfinished,
  };
}

/** Changes a piece of configuration by telling an agent what should be different. */
export function EditPopover(props: EditPopoverProps) {
  const { trigger, context, example, secondaryAction, onSelectFromCatalog, onManualEdit, side, align = 'end' } = props;
  const { t } = useTranslation();
  const { onOpenFile } = useAppShellContext();
  const { open, show, close, closingFirst, send, subject, session, isUnfinished } = useEditPopover(props);
  // Zero until the chat reports its height, which starts the panel at its least height: 0 + 190 is
  // raised to 280.
  const [contentHeight, setContentHeight] = useState(0);
  const isWorking = session?.isProcessing === true;
  // An absent list and an empty one both mean that nothing is asked. While something is, the panel
  // gets Infinity as content height, which it clamps to 520 to make room for the request; a size
  // that the user has chosen still wins.
  const isAsking = Boolean(useAtomValue(pendingPermissionsAtom).get(session?.id ?? '')?.length);
  const label = props.displayLabel ?? context.label;
  const action = secondaryAction && (
    <Button variant="ghost" size="sm" onClick={closingFirst(() => onOpenFile(secondaryAction.filePath))}>
      {secondaryAction.label}
    </Button>
  );
  return (
    <Popover
      open={open}
      modal={props.modal}
      onOpenChange={(next, { reason }) => {
        // The open state is controlled, so doing nothing leaves the popover as it is. That is what
        // happens to a press outside while the conversation is unfinished.
        if (next) show();
        // A stray click must not hide an agent that asks something, or may be about to.
        else if (!isUnfinished || reason === 'escape-key' || reason === 'trigger-press') close();
      }}
    >
      <PopoverTrigger>{trigger}</PopoverTrigger>
      {open &&
        createPortal(
          <div
            className={cn(
              'pointer-events-none fixed inset-0 z-[399] bg-[rgb(0_0_0/0.05)] transition-opacity duration-500',
              !isWorking && 'opacity-0',
            )}
          />,
          document.body,
        )}
      <PopoverContent
        aria-label={label}
        side={side}
        align={align}
        initialFocus={false}
        className="pointer-events-none w-auto overflow-visible bg-transparent p-0 shadow-none ring-0"
      >
        <EditPanel contentHeight={isAsking ? Infinity : contentHeight} action={action}>
          <ChatDisplay
            compactMode
            session={session}
            draftId={subject}
            emptyStateLabel={label}
            placeholder={
              example && !session ? t('editPopover.placeholderExample', { example }) : t('editPopover.placeholder')
            }
            compactInputMinHeight={96}
            onSendMessage={send}
            onSelectFromCatalog={onSelectFromCatalog && closingFirst(onSelectFromCatalog)}
            onManualEdit={onManualEdit && closingFirst(onManualEdit)}
            onContentHeightChange={setContentHeight}
          />
        </EditPanel>
      </PopoverContent>
    </Popover>
  );
}
