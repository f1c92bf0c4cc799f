/*
 * Asks for a reset and lets it through only once the user has typed the sum of two random numbers.
 * The dialog shows what is at stake and holds the form; the form owns the sum and the answer, and
 * reports back through onConfirm and onCancel. The form exists only while the dialog is open, so
 * each opening brings a new sum and an empty field.
 */
import { TriangleAlert } from 'lucide-react';
import { useState, type FormEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialog.tsx';
import { Input } from '../../ui/input.tsx';

interface Answers {
  onConfirm: () => void;
  onCancel: () => void;
}

/**
 * Gives whole numbers from 10 to 59: a random value of 0 yields 10, one of 0.99 yields 49 + 10.
 */
const drawNumber = () => Math.floor(Math.random() * 50) + 10;

/** A sum can't be clicked away out of habit. */
function ResetForm({ onConfirm, onCancel }: Answers) {
  const { t } = useTranslation();
  // Drawn in the initializer, hence once per mount; drawn in the body, the sum would change with
  // each key typed.
  const [{ a, b }] = useState(() => ({ a: drawNumber(), b: drawNumber() }));
  const [answer, setAnswer] = useState('');
  // An empty field parses to NaN, which equals no sum. For 12 and 30 the answer must parse to 42.
  const isCorrect = Number.parseInt(answer, 10) === a + b;
  const submit = (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault();
    if (!isCorrect) return;
    // If the dialog stays open after the confirmation, the sum must be typed again.
    setAnswer('');
    onConfirm();
  };
  return (
    <form noValidate className="flex flex-col gap-4" onSubmit={submit}>
      <label className="flex flex-col gap-1.5 font-medium">
        {t('dialog.reset.confirmSolve', { a, b })}
        <Input
          inputMode="numeric"
          pattern="[0-9]*"
          autoComplete="off"
          className="font-normal"
          placeholder={t('dialog.reset.enterAnswer')}
          value={answer}
          onChange={(event) => setAnswer(event.target.value)}
        />
      </label>
      <DialogFooter>
        <Button type="button" variant="outline" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button variant="destructive" disabled={!isCorrect}>
          {t('dialog.reset.title')}
        </Button>
      </DialogFooter>
    </form>
  );
}

export function ResetConfirmationDialog({ open, onConfirm, onCancel }: Answers & { open: boolean }) {
  const { t } = useTranslation();
  // Whatever way the Dialog closes itself counts as a cancel; a request to open is ignored, since
  // the parent holds that state.
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onCancel()}>
      {open && (
        <DialogContent className="max-w-md overflow-y-auto">
          <DialogHeader>
            <DialogTitle className="text-destructive-ink flex items-center gap-2">
              <TriangleAlert className="size-4" /> {t('dialog.reset.title')}
            </DialogTitle>
            <DialogDescription>{t('dialog.reset.description')}</DialogDescription>
          </DialogHeader>
          <ul className="list-disc space-y-1 pl-5">
            <li>{t('dialog.reset.workspaces')}</li>
            <li>{t('dialog.reset.credentials')}</li>
            <li>{t('dialog.reset.preferences')}</li>
          </ul>
          <div className="bg-fill-1 rounded-lg px-3 py-2.5">
            <p className="font-medium">{t('dialog.reset.backupWarning')}</p>
            <p className="text-muted">{t('dialog.reset.cannotUndo')}</p>
          </div>
          <ResetForm onConfirm={onConfirm} onCancel={onCancel} />
        </DialogContent>
      )}
    </Dialog>
  );
}
