/*
 * The building blocks that the steps for adding a workspace share. The card is a form whose
 * content stands in one fieldset, so `isBusy` disables the controls of its children too, without
 * their knowing of it. Since everything is inside that form, buttons that do something else than
 * submit it state their type. The fields keep no state: value and change handler come from the
 * step.
 */
import { cn } from '@velto/ui';
import { ArrowLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../ui/button.tsx';
import { Field } from '../ui/field.tsx';
import { Input } from '../ui/input.tsx';
import { ContinueButton, StepHeader, type ContinueButtonProps } from '../ui/step-form.tsx';

interface AddWorkspaceContainerProps {
  title: string;
  description: string;
  /** Locks all controls. */
  isBusy?: boolean;
  /**
   * Without it no back button is drawn.
   */
  onBack?: () => void;
  onSubmit?: () => void;
  children: ReactNode;
}

/** The card of one step. */
export function AddWorkspaceContainer({ isBusy, onBack, onSubmit, children, ...header }: AddWorkspaceContainerProps) {
  const { t } = useTranslation();
  const submit = (event: React.FormEvent) => {
    // Otherwise the browser would send the form itself and load the page anew.
    event.preventDefault();
    onSubmit?.();
  };
  return (
    <form className="bg-popover relative m-auto w-full max-w-md rounded-xl p-6 shadow-lg" onSubmit={submit}>
      <fieldset disabled={isBusy} className="flex min-w-0 flex-col gap-4">
        {onBack && (
          <Button type="button" variant="ghost" size="sm" className="-mt-2 -mb-3 -ml-3 self-start" onClick={onBack}>
            <ArrowLeft />
            {t('common.back')}
          </Button>
        )}
        <StepHeader {...header} />
        {children}
      </fieldset>
    </form>
  );
}

/**
 * The props come after the class names, so a `className` among them would replace these and not
 * add to them.
 */
export const AddWorkspacePrimaryButton = (props: ContinueButtonProps) => (
  <ContinueButton className="max-w-none flex-none" {...props} />
);

/**
 * A button inside a form submits it unless its type says otherwise, hence the explicit one.
 */
export function BrowseButton({ onClick, autoFocus }: { onClick: () => void; autoFocus?: boolean }) {
  const { t } = useTranslation();
  return (
    <Button type="button" variant="secondary" size="sm" autoFocus={autoFocus} onClick={onClick}>
      {t('common.browse')}
    </Button>
  );
}

interface NameFieldProps {
  value: string;
  onChange: (name: string) => void;
  /**
   * Allows `condition && text` to be passed as it is.
   */
  error?: string | false;
}

export function NameField({ value, onChange, error }: NameFieldProps) {
  const { t } = useTranslation();
  return (
    <Field label={t('workspace.nameLabel')} error={error}>
      {(control) => (
        <Input
          {...control}
          autoFocus
          placeholder={t('workspace.myWorkspace')}
          value={value}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  );
}

interface RadioOptionProps {
  name: string;
  checked: boolean;
  onChange: () => void;
  title: string;
  subtitle: string;
  /**
   * Stands inside the label, but a click on a button in it doesn't choose the option.
   */
  action?: ReactNode;
}

/**
 * What remains in `radio` goes straight to the native input, so options with the same `name`
 * exclude each other. The label encloses the row, so a click on the title or subtitle chooses it
 * too.
 */
export function RadioOption({ title, subtitle, action, ...radio }: RadioOptionProps) {
  return (
    <label
      className={cn(
        'flex items-center gap-3 rounded-lg px-3 py-2 ring-1 ring-inset has-disabled:opacity-50',
        radio.checked ? 'ring-line-strong bg-fill-1' : 'ring-line',
      )}
    >
      <input type="radio" className="accent-foreground size-3.5 shrink-0" {...radio} />
      <span className="min-w-0 flex-1 font-medium">
        {title}
        <span className="text-faint block text-sm font-normal wrap-anywhere">{subtitle}</span>
      </span>
      {action}
    </label>
  );
}
