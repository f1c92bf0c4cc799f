import { useId, type ReactNode } from 'react';
import { Label } from './input.tsx';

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
  help?: string;
  error?: string | false;
  /** Gets what ties the control to its label and its note. */
  children: (control: { id: string; 'aria-invalid': boolean; 'aria-describedby': string }) => ReactNode;
}

/** A control of a form below its label. What is wrong with it takes the place of the help. */
export function Field({ label, help, error, children }: FieldProps) {
  const id = useId();
  const noteId = `${id}note`;
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      {children({ id, 'aria-invalid': Boolean(error), 'aria-describedby': noteId })}
      <ErrorText id={noteId}>{error}</ErrorText>
      {!error && help && (
        <p id={noteId} className="text-muted text-sm">
          {help}
        </p>
      )}
    </div>
  );
}
