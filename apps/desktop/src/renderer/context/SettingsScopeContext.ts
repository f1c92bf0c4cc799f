import { createContext, useContext } from 'react';
import type { SettingsScope } from '../../shared/settings-pages.ts';

const SettingsScopeContext = createContext<SettingsScope>('app');

export const SettingsScopeProvider = SettingsScopeContext;

/** Whether a page of both scopes shows the application's defaults or the workspace's overrides. */
export const useSettingsScope = (): SettingsScope => useContext(SettingsScopeContext);
