/*
 * Asks how to delete a project: unlink its chats, move them to another project or delete them too.
 * The dialog holds only the choice and hands it to onConfirm as a DeleteProjectAction, so the
 * caller does the work. Deleting chats takes two steps, and the second replaces the cards with a
 * warning. A project without chats shows no cards and keeps the starting mode, unlink.
 */
import { cn } from '@velto/ui';
import { Archive, Folder, Trash2 } from 'lucide-react';
import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog.tsx';
import { Select } from '../../ui/select.tsx';
import type { DeleteProjectAction } from './delete-project.ts';

type Mode = DeleteProjectAction['mode'];

/**
 * The order of the keys is the order of the cards. A further mode also needs its own label and
 * description texts, whose keys are built from its name.
 */
const MODE_ICONS = { unlink: Archive, move: Folder, delete: Trash2 };
const MODES = Object.keys(MODE_ICONS) as Mode[];

/**
 * One option as a toggle button. The dialog owns the choice, and only the delete option turns red
 * when chosen.
 */
function ModeCard({
  mode,
  count,
  isChosen,
  disabled,
  onChoose,
}: {
  mode: Mode;
  count: number;
  isChosen: boolean;
  disabled: boolean;
  onChoose: () => void;
}) {
  const { t } = useTranslation();
  const Icon = MODE_ICONS[mode];
  const chosenLook = mode === 'delete' ? 'ring-destructive bg-destructive/6' : 'ring-foreground bg-fill-1';
  return (
    <button
      type="button"
      aria-pressed={isChosen}
      disabled={disabled}
      className={cn(
        'flex gap-3 rounded-lg p-3 text-left ring-1 ring-inset disabled:opacity-50',
        isChosen ? chosenLook : 'ring-line-strong',
      )}
      onClick={onChoose}
    >
      <Icon className="mt-0.5 size-4 shrink-0" />
      <span className="flex flex-col">
        <span className="font-medium">{t(`deleteProjectDialog.${mode}Label`)}</span>
        <span className="text-muted text-sm">{t(`deleteProjectDialog.${mode}Description`, { count })}</span>
      </span>
    </button>
  );
}

interface DeleteProjectDialogProps {
  projectName: string;
  chatCount: number;
  /**
   * May be empty, in which case moving can't be chosen.
   */
  destinations: readonly { id: string; name: string }[];
  onCancel: () => void;
  onConfirm: (action: DeleteProjectAction) => void;
}

/** Begins with what loses least, and asks a second time before chats are deleted. */
export function DeleteProjectDialog({
  projectName,
  chatCount: count,
  destinations,
  onCancel,
  onConfirm,
}: DeleteProjectDialogProps) {
  const { t } = useTranslation();
  const [mode, setMode] = useState<Mode>('unlink');
  const [chosenId, setChosenId] = useState<string>();
  const [isSecondStep, setSecondStep] = useState(false);
  // Until the user picks one, or if the picked one has gone from the list, the first destination
  // counts as chosen. With an empty list this is undefined, which disables both the move card and
  // its confirm button.
  const destination = destinations.find(({ id }) => id === chosenId) ?? destinations[0];
  // In delete mode the first click only opens the second step, and the next one calls onConfirm
  // with mode delete. Unlink goes through at once, and move passes the id of the destination
  // along.
  const confirm = () => {
    if (mode === 'delete' && !isSecondStep) setSecondStep(true);
    else if (mode !== 'move') onConfirm({ mode });
    else if (destination) onConfirm({ mode, destinationProjectId: destination.id });
  };
  // Used for the first step only, since the second has its own description.
  const firstDescription = count > 0 ? 'deleteProjectDialog.description' : 'deleteProjectDialog.emptyDescription';
  // The project picker sits directly below the move card, and only while that card is chosen.
  const cards = MODES.map((option) => (
    <Fragment key={option}>
      <ModeCard
        mode={option}
        count={count}
        isChosen={option === mode}
        disabled={option === 'move' && !destination}
        onChoose={() => setMode(option)}
      />
      {option === 'move' && mode === 'move' && (
        <Select
          aria-label={t('deleteProjectDialog.moveLabel')}
          items={destinations.map(({ id, name }) => ({ value: id, label: name }))}
          value={destination?.id}
          onValueChange={setChosenId}
        />
      )}
    </Fragment>
  ));
  // Going back from the second step keeps the chosen mode, while closing the dialog cancels from
  // either step. With no chats the confirm button is red as well, although the mode is still
  // unlink.
  return (
    <Dialog open onOpenChange={onCancel}>
      <DialogContent showCloseButton={false}>
        <DialogHeader
          className="pr-0"
          title={t(isSecondStep ? 'deleteProjectDialog.confirmDeleteChatsTitle' : 'deleteProjectDialog.title', {
            name: projectName,
            count,
          })}
          description={t(isSecondStep ? 'deleteProjectDialog.confirmDeleteChatsDescription' : firstDescription, {
            count,
          })}
        />
        {count > 0 && !isSecondStep && <div className="flex flex-col gap-2">{cards}</div>}
        <DialogFooter>
          <Button variant="outline" onClick={isSecondStep ? () => setSecondStep(false) : onCancel}>
            {t(isSecondStep ? 'common.back' : 'common.cancel')}
          </Button>
          <Button
            variant={mode === 'delete' || count === 0 ? 'destructive' : 'default'}
            disabled={mode === 'move' && !destination}
            onClick={confirm}
          >
            {t(mode === 'move' ? 'deleteProjectDialog.moveConfirm' : 'common.delete')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
