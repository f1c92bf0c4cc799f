/*
 * Lets the user choose the application's look: mode, theme, font and language, then each
 * workspace's theme, then how chats are drawn. The page loads the preset themes once and turns
 * them into menu options, which the general and the workspace sections share. Values live in three
 * places: the theme context, atoms in the browser's store, and settings behind the desktop API.
 * Only the last kind is listed in the page's needs.
 */
import type { PresetTheme } from '@velto/shared/config/themes/theme';
import { LANGUAGES, SUPPORTED_LANGUAGE_CODES } from '@velto/shared/i18n/languages';
import { Monitor, Moon, Sun } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import {
  projectColorTreatmentAtom,
  showBackgroundFinishedChipAtom,
  showConnectionIconsAtom,
} from '../../../atoms/appearance.ts';
import {
  SettingsCardSection,
  SettingsMenuSelectRow,
  SettingsPage,
  SettingsRow,
  SettingsSegmentedControl,
  SettingsToggle,
  type SettingsMenuSelectOption,
  type SettingsSegmentedControlProps,
} from '../../../components/settings/index.ts';
import { useTheme } from '../../../context/ThemeContext.tsx';
import { useSetting, type Setting } from '../../../hooks/use-setting.ts';
import { useSwitch } from '../../../hooks/use-switch.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { StoredToggle } from '../StoredToggle.tsx';
import { chooseLanguage } from './choose-language.ts';
import { ThemeSwatch } from './ThemeSwatch.tsx';
import { useStoredAtom } from './use-stored-atom.ts';
import { WorkspaceLooks } from './WorkspaceLooks.tsx';

/**
 * Built once when the module loads. That works because each language carries its native name,
 * which does not change with the interface language.
 */
const LANGUAGE_OPTIONS = SUPPORTED_LANGUAGE_CODES.map((code) => ({ value: code, label: LANGUAGES[code].nativeName }));

/**
 * The label is used twice, as the visible text of the row and as the accessible name of the
 * control. The type parameter ties the value, the options and the handler to the same set of
 * strings.
 */
function SegmentedRow<Value extends string>({
  label,
  ...control
}: SettingsSegmentedControlProps<Value> & { label: string }) {
  return (
    <SettingsRow label={label}>
      <SettingsSegmentedControl ariaLabel={label} {...control} />
    </SettingsRow>
  );
}

function Look({ themes }: { themes: SettingsMenuSelectOption[] }) {
  // The hook renders again when the language changes, so the menu follows i18n.language, also when
  // chooseLanguage puts the old one back after a failure.
  const { t, i18n } = useTranslation();
  // Mode, theme and font are read from and written to this context directly. Hovering over a theme
  // sets only the preview; picking one sets the theme itself. While the workspace has a color
  // theme of its own, the row carries a note about it.
  const theme = useTheme();
  return (
    <SettingsCardSection title={t('settings.app.general')}>
      <SegmentedRow
        label={t('settings.appearance.mode')}
        value={theme.mode}
        onValueChange={theme.setMode}
        options={[
          { value: 'system', label: t('settings.appearance.system'), icon: <Monitor /> },
          { value: 'light', label: t('appearance.light'), icon: <Sun /> },
          { value: 'dark', label: t('appearance.dark'), icon: <Moon /> },
        ]}
      />
      <SettingsMenuSelectRow
        label={t('appearance.theme')}
        description={theme.workspaceColorTheme ? t('settings.appearance.overridden') : undefined}
        value={theme.colorTheme}
        onValueChange={theme.setColorTheme}
        onHover={theme.setPreviewColorTheme}
        options={themes}
      />
      <SegmentedRow
        label={t('settings.appearance.font')}
        value={theme.font}
        onValueChange={theme.setFont}
        options={[
          { value: 'inter', label: 'Inter' },
          { value: 'system', label: t('settings.appearance.system') },
        ]}
      />
      <SettingsMenuSelectRow
        label={t('menu.language')}
        value={i18n.language}
        onValueChange={(code) => void chooseLanguage(code)}
        options={LANGUAGE_OPTIONS}
      />
    </SettingsCardSection>
  );
}

/**
 * Two kinds of storage meet here. The first three values are atoms in the browser's store, while
 * richTools comes from the page, which lists it among its needs.
 */
function Chats({ richTools }: { richTools: Setting<boolean> }) {
  const { t } = useTranslation();
  // The wrapper around the atom matters: a write that throws is reported to the user and the
  // former value is put back, where a plain useAtom would let the error escape from the event
  // handler.
  const [treatment, setTreatment] = useStoredAtom(projectColorTreatmentAtom);
  const [showsIcons, setShowsIcons] = useStoredAtom(showConnectionIconsAtom);
  const [showsChip, setShowsChip] = useStoredAtom(showBackgroundFinishedChipAtom);
  return (
    <SettingsCardSection title={t('sidebar.chats')}>
      <SegmentedRow
        label={t('settings.appearance.projectColor')}
        value={treatment}
        onValueChange={setTreatment}
        options={[
          { value: 'stripe', label: t('settings.appearance.stripe') },
          { value: 'stripe-tint', label: t('settings.appearance.stripeTint') },
        ]}
      />
      <SettingsToggle
        label={t('settings.appearance.finishedChip')}
        description={t('settings.appearance.finishedChipDesc')}
        checked={showsChip}
        onCheckedChange={setShowsChip}
      />
      <SettingsToggle
        label={t('settings.appearance.connectionIcons')}
        description={t('settings.appearance.connectionIconsDesc')}
        checked={showsIcons}
        onCheckedChange={setShowsIcons}
      />
      <StoredToggle
        setting={richTools}
        label={t('settings.appearance.richTools')}
        description={t('settings.appearance.richToolsDesc')}
      />
    </SettingsCardSection>
  );
}

export function AppearanceSettingsPage() {
  const { t } = useTranslation();
  const api = desktopApi();
  // The swatches need the resolved mode, because the chosen one can be 'system', which says
  // neither light nor dark.
  const { resolvedMode } = useTheme();
  // Has no write, as presets are only read here. The list is empty at first, so the menus have no
  // themes to offer until the read answers.
  const presets = useSetting<PresetTheme[]>({ initial: [], read: api.loadPresetThemes });
  const richTools = useSwitch('richToolDescriptions');
  // The id 'default' gets a translated label. Any other preset shows its theme's name, or its id
  // when that name is missing or empty.
  const themes = presets.value.map(({ id, theme }) => ({
    value: id,
    label: id === 'default' ? t('common.default') : theme.name || id,
    icon: <ThemeSwatch theme={theme} isDark={resolvedMode === 'dark'} />,
  }));
  // Both sections get the same options; WorkspaceLooks takes 'default' out and puts in an entry of
  // its own.
  return (
    <SettingsPage id="appearance" needs={[presets, richTools]}>
      <Look themes={themes} />
      <WorkspaceLooks themes={themes} />
      <Chats richTools={richTools} />
    </SettingsPage>
  );
}
