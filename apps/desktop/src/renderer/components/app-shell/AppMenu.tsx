/*
 * Builds the application menu behind the mark: commands, then submenus for appearance and
 * language. Commands are known by their action id alone, and the action registry both runs them
 * and names their hotkey. The submenus hold no state of their own: the marked choice comes from
 * the theme context and from i18next, and a click changes it there.
 */
import { LANGUAGES, SUPPORTED_LANGUAGE_CODES } from '@velto/shared/i18n/languages';
import {
  DropdownMenu,
  DropdownMenuRadioGroup,
  DropdownMenuShortcut,
  DropdownMenuSub,
  DropdownMenuTrigger,
  IconButton,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuRadioItem,
  StyledDropdownMenuSeparator,
  StyledDropdownMenuSubContent,
  StyledDropdownMenuSubTrigger,
  VeltoMark,
} from '@velto/ui';
import { AppWindow, Focus, Languages, PanelLeft, Plus, SunMoon, type LucideIcon } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ActionId } from '../../actions/definitions.ts';
import { useActionRegistry } from '../../actions/registry.tsx';
import { useTheme, type ThemeMode } from '../../context/ThemeContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';

/**
 * The shortcut is asked from the registry by the same id that the click executes, so the text and
 * the command belong together. The label is passed in already translated.
 */
function CommandItem({ action, icon: Icon, label }: { action: ActionId; icon: LucideIcon; label: string }) {
  const registry = useActionRegistry();
  return (
    <StyledDropdownMenuItem onClick={() => registry.execute(action)}>
      <Icon />
      {label}
      <DropdownMenuShortcut>{registry.getHotkeyDisplay(action)}</DropdownMenuShortcut>
    </StyledDropdownMenuItem>
  );
}

/**
 * Gives the order in the menu, and each value is also the end of a translation key: 'dark' is
 * shown as `appearance.dark`. A further mode needs such a text.
 */
const MODES: ThemeMode[] = ['system', 'light', 'dark'];

function AppearanceMenu() {
  const { t } = useTranslation();
  const { mode, setMode } = useTheme();
  // The radio group hands back a plain value; the cast to ThemeMode holds because the items are
  // drawn from MODES.
  return (
    <DropdownMenuSub>
      <StyledDropdownMenuSubTrigger>
        <SunMoon />
        {t('menu.appearance')}
      </StyledDropdownMenuSubTrigger>
      <StyledDropdownMenuSubContent>
        <DropdownMenuRadioGroup value={mode} onValueChange={(value) => setMode(value as ThemeMode)}>
          {MODES.map((option) => (
            <StyledDropdownMenuRadioItem key={option} value={option}>
              {t(`appearance.${option}`)}
            </StyledDropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </StyledDropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

function LanguageMenu() {
  const { t, i18n } = useTranslation();
  // The texts of this window change first, then the desktop side is told. If the first step fails,
  // the second is not tried; a failure of either reaches reportError through the catch at the
  // call.
  const choose = async (code: string) => {
    await i18n.changeLanguage(code);
    await desktopApi().changeLanguage(code);
  };
  // An item is marked when its code equals i18n.language exactly. Each language is written in its
  // own name, whatever the current one is, and the lang attribute tells screen readers how to
  // pronounce it.
  return (
    <DropdownMenuSub>
      <StyledDropdownMenuSubTrigger>
        <Languages />
        {t('menu.language')}
      </StyledDropdownMenuSubTrigger>
      <StyledDropdownMenuSubContent>
        <DropdownMenuRadioGroup
          value={i18n.language}
          onValueChange={(code) => void choose(code as string).catch(reportError)}
        >
          {SUPPORTED_LANGUAGE_CODES.map((code) => (
            <StyledDropdownMenuRadioItem key={code} value={code}>
              <span lang={code}>{LANGUAGES[code].nativeName}</span>
            </StyledDropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </StyledDropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

/**
 * The trigger has its tooltip turned off and keeps its label as the name of the button.
 */
export function AppMenu() {
  const { t } = useTranslation();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger>
        <IconButton label={t('menu.title')} tooltip={false} className="text-foreground">
          <VeltoMark />
        </IconButton>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent minWidth="min-w-56">
        <CommandItem action="app.newChat" icon={Plus} label={t('menu.newChat')} />
        <CommandItem action="app.newWindow" icon={AppWindow} label={t('menu.newWindow')} />
        <StyledDropdownMenuSeparator />
        <CommandItem action="view.toggleSidebar" icon={PanelLeft} label={t('menu.toggleSidebar')} />
        <CommandItem action="view.toggleFocusMode" icon={Focus} label={t('menu.toggleFocusMode')} />
        <StyledDropdownMenuSeparator />
        <AppearanceMenu />
        <LanguageMenu />
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
