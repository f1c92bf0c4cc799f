import { useId, type ReactNode } from 'react';

interface FieldProps {
  label: ReactNode;
  help?: string;
  error?: string;
  /** Gets what ties the control to its label and its note. */
  children: (control: { id: string; 'aria-invalid': boolean; 'aria-describedby': string }) => ReactNode;
}

/** A control of a form below its label. What is wrong with it takes the place of the help. */
export function Field({ label, help, error, children }: FieldProps) {
  const id = useId();
  const note = error ?? help;
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <label htmlFor={id} className="font-medium">
        {label}
      </label>
      {children({ id, 'aria-invalid': Boolean(error), 'aria-describedby': `${id}-note` })}
      {note && (
        <p id={`${id}-note`} className={error ? 'text-destructive-ink text-sm' : 'text-muted text-sm'}>
          {note}
        </p>
      )}
    </div>
  );
}
