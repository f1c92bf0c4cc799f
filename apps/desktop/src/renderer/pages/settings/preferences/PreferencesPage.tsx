/*
 * Lays out the form for the user's preferences, while usePreferences holds the texts, the saving
 * and the failure state. Typing goes through change, which leads to a delayed save, and leaving a
 * field saves without waiting for that delay. After a failed save a bar with a retry button stays
 * at the bottom until a later save succeeds.
 */
import { useTranslation } from 'react-i18next';
import { Info_Alert } from '../../../components/info/Info_Alert.tsx';
import {
  SettingsCardSection,
  SettingsInput,
  SettingsPage,
  SettingsTextarea,
} from '../../../components/settings/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { EditAction } from '../EditAction.tsx';
import type { PreferenceField } from './preferences-form.ts';
import { usePreferences } from './use-preferences.ts';

export function PreferencesPage() {
  const { t } = useTranslation();
  const { file, form, change, save, hasFailed } = usePreferences();
  // Builds what the inputs and the notes area have in common. The translation keys are composed
  // from the field's name, so a new PreferenceField needs keys of the same name for its label,
  // description and placeholder.
  const fieldOf = (field: PreferenceField) => ({
    inCard: true,
    value: form[field],
    placeholder: t(`settings.preferences.${field}Placeholder`),
    onChange: (text: string) => change(field, text),
    // A switch to another workspace loads the page anew, and takes a waiting save with it.
    onBlur: () => void save(),
  });
  // A plain function that returns an element, not a component. Declared in here as a component, it
  // would be a new type at each render, and the input would remount and lose the focus at each
  // letter.
  const input = (field: PreferenceField) => (
    <SettingsInput
      {...fieldOf(field)}
      label={t(`settings.preferences.${field}`)}
      description={t(`settings.preferences.${field}Desc`)}
    />
  );
  return (
    <SettingsPage id="preferences" needs={[file]}>
      <SettingsCardSection
        title={t('settings.preferences.basicInfo')}
        description={t('settings.preferences.basicInfoDesc')}
      >
        {input('name')}
        {input('timezone')}
      </SettingsCardSection>
      <SettingsCardSection
        title={t('settings.preferences.location')}
        description={t('settings.preferences.locationDesc')}
      >
        {input('city')}
        {input('country')}
      </SettingsCardSection>
      <SettingsCardSection
        title={t('settings.preferences.notes')}
        description={t('settings.preferences.notesDesc')}
        action={<EditAction kind="preferences-notes" path={file.value.path} />}
      >
        <SettingsTextarea {...fieldOf('notes')} rows={5} ariaLabel={t('settings.preferences.notes')} />
      </SettingsCardSection>
      {hasFailed && (
        <Info_Alert
          variant="error"
          inline
          className="bg-paper sticky bottom-6 *:flex *:items-center *:justify-between *:gap-3"
        >
          {t('toast.failedToSaveSetting')}
          <Button variant="outline" size="sm" onClick={() => void save()}>
            {t('common.retry')}
          </Button>
        </Info_Alert>
      )}
    </SettingsPage>
  );
}
