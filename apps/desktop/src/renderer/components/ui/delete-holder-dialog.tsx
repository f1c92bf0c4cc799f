import { Spinner } from '@velto/ui';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from './button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from './dialog.tsx';
import { Select, type SelectOption } from './select.tsx';

/** No other holder can have this id. */
const NOWHERE = '.nowhere';

interface DeleteHolderDialogProps {
  title: string;
  description: string;
  /** Where the contents can go; left out when there are none. */
  destinations?: { label: string; nowhere: string; others: readonly SelectOption[] };
  deleteLabel?: string;
  /** Gets the id of the other holder that was chosen. Closes the dialog, and reports its own failure. */
  onDelete: (destinationId?: string) => Promise<unknown>;
  onClose: () => void;
}

/** For a folder or a canvas: its contents can go into another one first. */
export function DeleteHolderDialog(props: DeleteHolderDialogProps) {
  const { title, description, destinations, onDelete, onClose } = props;
  const { t } = useTranslation();
  const [destination, setDestination] = useState(NOWHERE);
  const [isBusy, setBusy] = useState(false);
  const submit = () => {
    setBusy(true);
    void onDelete(destination === NOWHERE ? undefined : destination).finally(() => setBusy(false));
  };
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent showCloseButton={false}>
        <DialogHeader className="pr-0" title={title} description={description} />
        {destinations && (
          <Select
            aria-label={destinations.label}
            items={[{ value: NOWHERE, label: destinations.nowhere }, ...destinations.others]}
            value={destination}
            onValueChange={setDestination}
          />
        )}
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="destructive" disabled={isBusy} onClick={submit}>
            {isBusy && <Spinner />}
            {props.deleteLabel ?? t('common.delete')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
