/*
 * Lets the user choose one workspace from a list and hands it to the caller's onSend. The dialog
 * holds the choice and whether a sending is under way; the work itself, its progress and the
 * report on it belong to the caller. While the promise is pending, the list, the buttons and
 * closing are all blocked. Its answer then decides whether the dialog asks to be closed or stays
 * for another try.
 */
import type { Workspace } from '@velto/shared/config/types';
import { cn } from '@velto/ui';
import { Monitor, Send } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { RemoteMark, WorkspacePicture } from '../../entities/avatars/WorkspaceMarks.tsx';
import { Button } from '../../ui/button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialog.tsx';
import { useRemoteHealth } from '../workspaces/use-remote-health.ts';

/**
 * The list holds no choice of its own: it reports the clicked id and shows whichever it is given
 * back as pressed.
 */
interface WorkspaceTargetListProps {
  targets: readonly Workspace[];
  selectedId?: string;
  disabled: boolean;
  onSelect: (workspaceId: string) => void;
}

/** A target whose server is still being tried can be chosen; one that didn't answer can't. */
function WorkspaceTargetList({ targets, selectedId, disabled, onSelect }: WorkspaceTargetListProps) {
  // One call covers all targets and returns a lookup, since a hook can't be called inside the loop
  // below.
  const healthOf = useRemoteHealth(targets);
  return (
    <div className="flex max-h-64 flex-col gap-px overflow-y-auto">
      {targets.map((target) => {
        // Without a health value the target gets the monitor icon in place of the remote mark, and
        // can be chosen.
        const health = healthOf(target);
        return (
          <button
            key={target.id}
            type="button"
            aria-pressed={target.id === selectedId}
            disabled={disabled || health === 'error'}
            className={cn(
              'flex h-10 shrink-0 items-center gap-2.5 rounded-md px-2.5 text-left -outline-offset-2 disabled:cursor-not-allowed disabled:opacity-50',
              target.id === selectedId ? 'bg-fill-3 font-medium' : 'enabled:hover:bg-fill-2',
            )}
            onClick={() => onSelect(target.id)}
          >
            <WorkspacePicture workspace={target} />
            <span className="min-w-0 flex-1 truncate">{target.name}</span>
            {health ? (
              <RemoteMark
                problemKey={health === 'error' ? 'toast.serverUnreachable' : undefined}
                isChecking={health === 'checking'}
              />
            ) : (
              <Monitor className="text-ghost size-3.5" />
            )}
          </button>
        );
      })}
    </div>
  );
}

/** Closes around the button as the work advances. */
const ProgressRing = ({ progress }: { progress: number }) => (
  <svg
    role="progressbar"
    aria-valuenow={Math.round(progress * 100)}
    className="pointer-events-none absolute -inset-0.5 size-[calc(100%+4px)] overflow-visible"
  >
    <rect
      width="100%"
      height="100%"
      rx={9}
      pathLength={1}
      className="stroke-accent fill-none stroke-2 transition-[stroke-dasharray] duration-200 ease-out"
      style={{ strokeDasharray: `${progress} 1` }}
    />
  </svg>
);

/**
 * The texts come from the caller, so the dialog doesn't know what is being sent.
 */
interface SendDialogProps {
  description: string;
  emptyText: string;
  targets: readonly Workspace[];
  /** From 0 to 1. */
  progress?: number;
  /** Tells the user how it went, and answers whether the dialog is done with. */
  onSend: (target: Workspace) => Promise<boolean>;
  /**
   * Has to take the dialog out of the tree, because its open prop is fixed.
   */
  onClose: () => void;
}

/** Picks another workspace. It can't be closed while something is on its way. */
export function SendDialog({ description, emptyText, targets, progress, onSend, onClose }: SendDialogProps) {
  const { t } = useTranslation();
  // Only the id is kept, so the target is looked up anew among the current ones at each render.
  const [selectedId, setSelectedId] = useState<string>();
  const [isSending, setSending] = useState(false);
  // If the chosen workspace drops out of the targets, this becomes undefined and the send button
  // is disabled again.
  const target = targets.find(({ id }) => id === selectedId);
  const send = async () => {
    // Narrows the type for the call below; the button is already disabled without a target.
    if (!target) return;
    // Must come before the await, as it is what keeps a second click from sending twice and the
    // dialog from closing midway.
    setSending(true);
    // The sending state ends whether onSend resolves or rejects, so the dialog can't stay locked.
    // Only an answer of true closes it. After false or a rejection it stays open with the same
    // target chosen.
    if (await onSend(target).finally(() => setSending(false))) onClose();
  };
  return (
    <Dialog open onOpenChange={() => !isSending && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle className="flex items-center gap-2">
            <Send className="size-4" />
            {t('sendToWorkspace.title')}
          </DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {targets.length === 0 && <p className="text-faint py-4 text-center">{emptyText}</p>}
        <WorkspaceTargetList targets={targets} selectedId={selectedId} disabled={isSending} onSelect={setSelectedId} />
        <DialogFooter>
          <Button variant="outline" disabled={isSending} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <div className="relative grid">
            <Button disabled={!target || isSending} onClick={() => void send()}>
              {t(isSending ? 'sendToWorkspace.busy' : 'common.send')}
            </Button>
            {isSending && progress !== undefined && <ProgressRing progress={progress} />}
          </div>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
