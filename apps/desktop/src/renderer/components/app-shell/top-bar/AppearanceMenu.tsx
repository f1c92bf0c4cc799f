/*
 * Builds the submenu for the light or dark mode and the colour theme. A theme is previewed while
 * its entry has the focus and set when chosen, either for the app or for the workspace, depending
 * on whether the workspace has a theme of its own. Closing the theme submenu drops the preview.
 */
import type { PresetTheme } from '@velto/shared/config/themes/theme';
import { MenuChoices, PopupSubmenu, StyledDropdownMenuCheckboxItem, StyledDropdownMenuSeparator } from '@velto/ui';
import { Palette, SunMoon } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useTheme } from '../../../context/ThemeContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import type { ThemeMode } from '../../../lib/theme/stored-theme.ts';
import { ThemeSwatch } from '../../../pages/settings/appearance/ThemeSwatch.tsx';

const MODES: ThemeMode[] = ['system', 'light', 'dark'];

function ThemeItems() {
  const { t } = useTranslation();
  const theme = useTheme();
  const [presets, setPresets] = useState<PresetTheme[]>([]);
  // Runs once per mount. The void keeps the promise from being returned to React, which expects a
  // cleanup function or nothing. Until the presets arrive, or if loading them fails, the list of
  // choices is empty.
  useEffect(() => void desktopApi().loadPresetThemes().then(setPresets, reportError), []);
  const current = theme.workspaceColorTheme ?? theme.colorTheme;
  // Ticking the box below sets the theme in force as the workspace's own, so the choice shown
  // stays the same; unticking sets null, and the app's theme counts again.
  const isOwn = theme.workspaceColorTheme !== null;
  const choose = isOwn ? theme.setWorkspaceColorTheme : theme.setColorTheme;
  return (
    <>
      <StyledDropdownMenuCheckboxItem
        checked={isOwn}
        onCheckedChange={(isChecked) => theme.setWorkspaceColorTheme(isChecked ? current : null)}
        onFocus={() => theme.setPreviewColorTheme(null)}
      >
        {t('appearance.onlyThisWorkspace')}
      </StyledDropdownMenuCheckboxItem>
      <StyledDropdownMenuSeparator />
      <MenuChoices
        value={current}
        choices={presets.map(({ id, theme: preset }) => ({
          value: id,
          label: id === 'default' ? t('common.default') : preset.name || id,
          icon: <ThemeSwatch theme={preset} isDark={theme.resolvedMode === 'dark'} />,
          onFocus: () => theme.setPreviewColorTheme(id),
        }))}
        onChange={choose}
      />
    </>
  );
}

export function AppearanceMenu() {
  const { t } = useTranslation();
  const { mode, setMode, setPreviewColorTheme } = useTheme();
  return (
    <PopupSubmenu icon={<SunMoon />} label={t('menu.appearance')}>
      <MenuChoices
        value={mode}
        choices={MODES.map((value) => ({ value, label: t(`appearance.${value}`) }))}
        onChange={setMode}
      />
      <StyledDropdownMenuSeparator />
      <PopupSubmenu
        icon={<Palette />}
        label={t('appearance.theme')}
        onOpenChange={(isOpen) => !isOpen && setPreviewColorTheme(null)}
        minWidth="min-w-52"
      >
        <ThemeItems />
      </PopupSubmenu>
    </PopupSubmenu>
  );
}
