/*
 * Lays a password form over its positioned parent and passes what was typed to a callback. It
 * keeps no state: `wasWrong` alone chooses between the first prompt and the message after a failed
 * try, so the caller has to render it again with a new value.
 */
import { LockKeyhole } from 'lucide-react';
import { useTranslation } from 'react-i18next';

export interface PasswordRequest {
  wasWrong: boolean;
  /**
   * Gets the text as typed, without trimming. The field is `required`, so the browser submits no
   * empty one.
   */
  answer: (password: string) => void;
}

/** The password goes to the reader of the file and is kept nowhere. */
export function PdfPassword({ wasWrong, answer }: PasswordRequest) {
  const { t } = useTranslation();
  return (
    <form
      className="bg-paper absolute inset-0 flex flex-col items-center justify-center gap-3 p-6 text-center"
      action={(fields) => answer(fields.get('password') as string)}
    >
      <LockKeyhole className="text-faint size-7" strokeWidth={1.25} />
      <p role="alert" className={wasWrong ? 'text-destructive-ink' : 'text-muted'}>
        {t(wasWrong ? 'preview.pdfWrongPassword' : 'preview.pdfLocked')}
      </p>
      <div className="flex gap-2">
        <input
          required
          name="password"
          type="password"
          autoComplete="off"
          aria-label={t('credential.password')}
          placeholder={t('credential.password')}
          className="border-line placeholder:text-faint h-8 w-48 rounded-md border px-2.5"
        />
        <button type="submit" className="bg-foreground text-background h-8 rounded-md px-3 font-medium">
          {t('common.open')}
        </button>
      </div>
    </form>
  );
}
