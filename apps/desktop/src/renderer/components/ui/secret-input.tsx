import { cn } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { Eye, EyeOff } from 'lucide-react';
import { useState, type ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import { Input } from './input.tsx';

interface SecretInputProps extends Omit<ComponentProps<'input'>, 'type'> {
  /** For the fields of one form, which are shown together. Tab then goes from field to field. */
  reveal?: [isShown: boolean, setShown: (isShown: boolean) => void];
}

/** A field whose text is hidden until its owner wants to see it. */
export function SecretInput({ className, reveal, ...props }: SecretInputProps) {
  const { t } = useTranslation();
  const own = useState(false);
  const [isShown, setShown] = reveal ?? own;
  return (
    <div className="relative">
      <Input {...props} type={isShown ? 'text' : 'password'} className={cn('pr-10', className)} />
      <button
        type="button"
        aria-label={t(isShown ? 'common.hide' : 'common.show')}
        tabIndex={reveal && -1}
        aria-pressed={isShown}
        disabled={props.disabled}
        className="text-faint hover:text-foreground absolute inset-y-0 right-0 flex w-10 items-center justify-center rounded-md disabled:opacity-50"
        onMouseDown={(event) => {
          event.preventDefault();
          // What is typed after a look at a key is its rest. From the button it would go into the chat's message.
          takeFocus(event.currentTarget.parentElement?.querySelector('input'));
        }}
        onClick={() => setShown(!isShown)}
      >
        {isShown ? <EyeOff className="size-4" /> : <Eye className="size-4" />}
      </button>
    </div>
  );
}
