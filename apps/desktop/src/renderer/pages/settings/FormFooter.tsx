/*
 * Gives a settings form its closing row: an error if there is one, a reset button and a save
 * button. Saving has no callback, because the submit button triggers the handler of the
 * surrounding form.
 */
import { Spinner } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { SettingsCardFooter } from '../../components/settings/index.ts';
import { Button } from '../../components/ui/button.tsx';

interface FormFooterProps {
  /**
   * Disables both buttons, so the form can be neither sent twice nor reset through them during a
   * save.
   */
  isSaving: boolean;
  error?: string;
  /**
   * Called by a button of type "button"; without that type a click would submit the form as well.
   */
  onReset: () => void;
}

/** Saves the form around it. */
export function FormFooter({ isSaving, error, onReset }: FormFooterProps) {
  const { t } = useTranslation();
  return (
    <SettingsCardFooter className="-mt-px">
      {error && (
        <p role="alert" className="text-destructive-ink mr-auto text-sm wrap-anywhere">
          {error}
        </p>
      )}
      <Button type="button" variant="outline" size="sm" disabled={isSaving} onClick={onReset}>
        {t('common.reset')}
      </Button>
      <Button type="submit" size="sm" disabled={isSaving}>
        {isSaving && <Spinner />}
        {t('common.save')}
      </Button>
    </SettingsCardFooter>
  );
}
