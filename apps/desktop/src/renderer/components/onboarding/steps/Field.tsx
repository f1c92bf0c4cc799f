import { useId, type ReactNode } from 'react';
import { Label } from '../../ui/input.tsx';

/** For addresses, keys and names of models, which no browser should correct or remember. */
export const VERBATIM = { autoComplete: 'off', autoCapitalize: 'off', spellCheck: false } as const;

export function ErrorText({ id, children }: { id?: string; children?: string | false }) {
  if (!children) return null;
  return (
    <p id={id} role="alert" className="text-destructive-ink max-h-32 overflow-y-auto wrap-anywhere">
      {children}
    </p>
  );
}

interface FieldProps {
  label: ReactNode;
  hint?: string;
  error?: string | false;
  children: (control: { id: string; 'aria-invalid': boolean; 'aria-describedby': string }) => ReactNode;
}

/** A control with its label, and below it its error or else its hint. */
export function Field({ label, hint, error, children }: FieldProps) {
  const id = useId();
  const noteId = `${id}note`;
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      {children({ id, 'aria-invalid': Boolean(error), 'aria-describedby': noteId })}
      <ErrorText id={noteId}>{error}</ErrorText>
      {!error && hint && (
        <p id={noteId} className="text-faint text-sm">
          {hint}
        </p>
      )}
    </div>
  );
}
