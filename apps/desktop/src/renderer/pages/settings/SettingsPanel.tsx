import { useAtomValue } from 'jotai';
import { createElement } from 'react';
import { resolveSettingsScope, type SettingsSubpage } from '../../../shared/settings-pages.ts';
import { settingsScopeAtom } from '../../atoms/shell.ts';
import { SettingsScopeProvider } from '../../context/SettingsScopeContext.ts';
import { getSettingsPageComponent } from './page-table.ts';

/** A page starts over in another scope, so that nothing read in one is written to the other. */
export function SettingsPanel({ subpage }: { subpage: SettingsSubpage }) {
  const scope = resolveSettingsScope(subpage, useAtomValue(settingsScopeAtom));
  return (
    <SettingsScopeProvider key={scope} value={scope}>
      {createElement(getSettingsPageComponent(subpage))}
    </SettingsScopeProvider>
  );
}
