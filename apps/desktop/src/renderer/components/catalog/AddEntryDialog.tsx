/*
 * Collects what is needed to add one catalog entry: a name, its required secrets and, for reading,
 * the connection, the instructions and a warning for entries that act unasked. The fields live in
 * local state and go to onAdd on submit. Success closes the dialog, while a false answer unlocks
 * it for another try.
 */
import type { CatalogDomain } from '@velto/shared/catalog/types';
import { CountedScroll, ForeignBlock, ForeignText } from '@velto/ui';
import { useId, useState, type ChangeEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { useRemoteHost } from '../../hooks/desktop/use-transport-connection-state.ts';
import { Input, Label } from '../ui/input.tsx';
import { RenameDialog } from '../ui/rename-dialog.tsx';
import { SecretInput } from '../ui/secret-input.tsx';
import {
  actsUnasked,
  asTool,
  connectionFacts,
  instructionsOf,
  requiredSecrets,
  type AnyCatalogEntry,
} from './catalog-entries.ts';
import type { TypedValues } from './install.ts';
import type { CatalogAdd } from './use-catalog-add.ts';

/**
 * The owner mounts the dialog to open it and unmounts it in onClose, as it has no closed state of
 * its own.
 */
interface AddEntryDialogProps extends Pick<CatalogAdd, 'onAdd'> {
  domain: CatalogDomain;
  entry: AnyCatalogEntry;
  onClose: () => void;
}

/** Asks for a name and the entry's secrets. After a failure it stays, with all that was typed. */
export function AddEntryDialog({ domain, entry, onAdd, onClose }: AddEntryDialogProps) {
  const { t } = useTranslation();
  // Prefixes the field ids so that labels find their inputs, and goes to onAdd as well. It stays
  // the same through repeated tries in one dialog.
  const id = useId();
  const server = useRemoteHost();
  // The entry's name is read at mount alone; handing a different entry to a mounted dialog would
  // keep the earlier name.
  const [name, setName] = useState(entry.name);
  // Keyed by the secret's key. An untouched field has no entry here and shows as empty, so onAdd
  // may get fewer keys than there are fields.
  const [values, setValues] = useState<TypedValues>({});
  const [isBusy, setBusy] = useState(false);
  // May be absent, in which case the line on the connection is left out.
  const tool = asTool(domain, entry);
  const instructions = instructionsOf(entry);
  const submit = async () => {
    // While busy, requests to close are ignored, so the dialog cannot vanish under a running add.
    setBusy(true);
    // After success the busy state is kept on purpose, as the dialog is about to go and must not
    // take a second submit.
    if (await onAdd(entry, name, values, id)) onClose();
    else setBusy(false);
  };
  const fields = requiredSecrets(tool).map(({ key, label, secret }) => {
    // A key marked as secret gets the secret input; other required values, which need not be
    // hidden, get a plain one.
    const Field = secret ? SecretInput : Input;
    const change = ({ target }: ChangeEvent<HTMLInputElement>) => setValues({ ...values, [key]: target.value });
    return (
      <div key={key} className="flex flex-col gap-1.5">
        <Label htmlFor={id + key}>{label}</Label>
        <Field id={id + key} value={values[key] ?? ''} onChange={change} />
      </div>
    );
  });
  return (
    <RenameDialog
      open
      title={t('catalog.nameDialogTitle')}
      confirmLabel={t('catalog.add')}
      busy={isBusy}
      value={name}
      onValueChange={setName}
      onOpenChange={() => !isBusy && onClose()}
      onSubmit={() => void submit()}
    >
      {fields}
      {tool && <ForeignText className="text-muted text-sm">{connectionFacts(tool, server)[0]!}</ForeignText>}
      {instructions && (
        <CountedScroll className="-mr-2.5 max-h-40 pointer-coarse:mr-0">
          <ForeignBlock className="text-sm">{instructions}</ForeignBlock>
        </CountedScroll>
      )}
      {actsUnasked(entry) && <p className="text-destructive-ink text-sm">{t('mode.executeFullDesc')}</p>}
    </RenameDialog>
  );
}
