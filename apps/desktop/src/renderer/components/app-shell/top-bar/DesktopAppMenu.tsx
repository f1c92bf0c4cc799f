/*
 * Renders the application's menu as a popup with nested submenus, some built from the shared menu
 * schema and the rest written out here. A chosen row goes one of three ways: through the action
 * registry, through run with a command, or, for role items of the main sections, into a ref that
 * is emptied when the menu closes. That last path lets editing commands find the focus in the
 * user's field: the field is noted before the menu opens, focused again on closing, and then the
 * command runs.
 */
import { LANGUAGES, SUPPORTED_LANGUAGE_CODES } from '@velto/shared/i18n/languages';
import {
  MenuChoices,
  DropdownMenuShortcut,
  IconButton,
  PopupMenu,
  PopupSubmenu,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
  VeltoMark,
} from '@velto/ui';
import { giveBackFocus, takeFocus } from '@velto/ui/focus';
import { AppWindow, CircleHelp, ExternalLink, Keyboard, Languages, LogOut, Settings, Waypoints, X } from 'lucide-react';
import { useRef, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import {
  DEBUG_MENU,
  getShortcutDisplay,
  HELP_LINKS,
  MENU_SECTIONS,
  type MenuItem,
  type MenuSection,
} from '../../../../shared/menu-schema.ts';
import type { ActionId } from '../../../actions/definitions.ts';
import { useActionRegistry, useHotkeyLabel } from '../../../actions/registry.tsx';
import { hasCanvas } from '../../../lib/air/air-focus.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { findFocusedField } from '../../../lib/focus/aim.ts';
import { isMac } from '../../../lib/platform.ts';
import { chooseLanguage } from '../../../pages/settings/appearance/choose-language.ts';
import { MenuIcon } from '../../ui/menu-icon.tsx';
import { AboutItems } from './AboutItems.tsx';
import { AppearanceMenu } from './AppearanceMenu.tsx';
import { DEBUG_COMMANDS, ROLE_COMMANDS, run, useDebugMode } from './menu-commands.ts';

interface CommandProps {
  /**
   * Takes a role item's command in place of run. Without it the command runs at once, while the
   * menu may still hold the focus.
   */
  runRole?: (command: () => Promise<unknown>) => void;
}

function SchemaItem({ item, runRole = run }: CommandProps & { item: MenuItem }) {
  const { t } = useTranslation();
  const registry = useActionRegistry();
  // Has to stay below the hooks, as React needs the same hooks in the same order on each render.
  if (item.type === 'separator') return <StyledDropdownMenuSeparator />;
  const select = () => {
    // The order matters for items that are neither links nor roles: a debug command with the
    // item's id comes first, then the two view toggles. An id that matches none of them does
    // nothing when clicked.
    if (item.type === 'url') run(() => desktopApi().openUrl(item.url));
    else if (item.type === 'role') runRole(ROLE_COMMANDS[item.role]);
    else if (DEBUG_COMMANDS[item.id]) run(DEBUG_COMMANDS[item.id]!);
    else if (item.id === 'toggleSidebar') registry.execute('view.toggleSidebar');
    else if (item.id === 'toggleFocusMode') registry.execute('view.toggleFocusMode');
  };
  return (
    <StyledDropdownMenuItem onClick={select}>
      <MenuIcon name={item.icon} />
      {t(item.labelKey)}
      {item.type === 'url' ? (
        <ExternalLink className="text-faint ml-auto size-3.5" />
      ) : (
        <DropdownMenuShortcut>{getShortcutDisplay(item, isMac)}</DropdownMenuShortcut>
      )}
    </StyledDropdownMenuItem>
  );
}

/**
 * Passes runRole on to its items, if given. The debug section is rendered without it, so a role
 * item there would run at once.
 */
function SectionMenu({ section, ...props }: CommandProps & { section: MenuSection }) {
  const { t } = useTranslation();
  return (
    <PopupSubmenu icon={<MenuIcon name={section.icon} />} label={t(section.labelKey)} minWidth="min-w-52">
      {section.items.map((item, index) => (
        <SchemaItem key={index} item={item} {...props} />
      ))}
    </PopupSubmenu>
  );
}

function LanguageMenu() {
  const { t, i18n } = useTranslation();
  // Each language is written in its own name, so its speakers find it whatever language is set;
  // lang tells browsers and screen readers which language the text is in.
  return (
    <PopupSubmenu icon={<Languages />} label={t('menu.language')}>
      <MenuChoices
        value={i18n.language}
        choices={SUPPORTED_LANGUAGE_CODES.map((code) => ({
          value: code,
          label: <span lang={code}>{LANGUAGES[code].nativeName}</span>,
        }))}
        onChange={(code) => run(() => chooseLanguage(code))}
      />
    </PopupSubmenu>
  );
}

interface CommandItemProps {
  command: ActionId;
  icon: ReactNode;
  label: string;
}

function CommandItem({ command, icon, label }: CommandItemProps) {
  // The registry supplies both the action and its shortcut, so the row and the key can't drift
  // apart.
  const registry = useActionRegistry();
  return (
    <StyledDropdownMenuItem onClick={() => registry.execute(command)}>
      {icon}
      {label}
      <DropdownMenuShortcut>{registry.getHotkeyDisplay(command)}</DropdownMenuShortcut>
    </StyledDropdownMenuItem>
  );
}

function FileItems() {
  const { t } = useTranslation();
  // The canvas row appears only if hasCanvas() is true at rendering. Closing the window calls the
  // desktop API directly, without an action whose shortcut could be shown.
  return (
    <>
      <CommandItem command="app.newChat" icon={<MenuIcon name="SquarePen" />} label={t('menu.newChat')} />
      <CommandItem command="app.newWindow" icon={<AppWindow />} label={t('menu.newWindow')} />
      {hasCanvas() && <CommandItem command="app.canvas" icon={<Waypoints />} label={t('air.canvas')} />}
      <StyledDropdownMenuItem onClick={() => run(() => desktopApi().closeWindow())}>
        <X />
        {t('menu.closeWindow')}
      </StyledDropdownMenuItem>
    </>
  );
}

/** What is changed most often, and the way to all the rest. */
function QuickSettings() {
  const { t } = useTranslation();
  return (
    <>
      <AppearanceMenu />
      <LanguageMenu />
      <CommandItem command="app.settings" icon={<Settings />} label={t('menu.settings')} />
    </>
  );
}

function HelpMenu() {
  const { t } = useTranslation();
  return (
    <PopupSubmenu icon={<CircleHelp />} label={t('menu.help')} minWidth="min-w-52">
      {HELP_LINKS.map((link) => (
        <SchemaItem key={link.id} item={link} />
      ))}
      <CommandItem command="app.keyboardShortcuts" icon={<Keyboard />} label={t('menu.keyboardShortcuts')} />
      <StyledDropdownMenuSeparator />
      <AboutItems />
    </PopupSubmenu>
  );
}

/** Cut, paste and their like act on what has the focus, which the open menu has taken from the user's field. */
function useFieldCommands() {
  const field = useRef<Element>(undefined);
  const chosen = useRef<() => Promise<unknown>>(undefined);
  return {
    noteField: () => void (field.current = findFocusedField()),
    choose: (command: () => Promise<unknown>) => void (chosen.current = command),
    runChosen: (closedBy: string) => {
      const command = chosen.current;
      chosen.current = undefined;
      if (command && field.current instanceof HTMLElement) takeFocus(field.current);
      if (command) run(command);
      return giveBackFocus(closedBy);
    },
  };
}

/** The application's menu. Where windows have no menu bar it is the only one. */
export function DesktopAppMenu() {
  const { t } = useTranslation();
  const isDebugMode = useDebugMode();
  // Only the label comes from the action; the click on the last row calls menuQuit itself.
  const quitKeys = useHotkeyLabel('app.quit');
  // noteField runs on pointer or key down on the trigger, before the menu can take the focus.
  // choose then keeps the command of a role item, and runChosen, passed as finalFocus, clears it,
  // focuses the noted field and runs it. If the menu closes without such a choice, there is no
  // command to run and the focus is left to giveBackFocus.
  const { noteField, choose, runChosen } = useFieldCommands();
  return (
    <PopupMenu
      trigger={
        <IconButton
          icon={<VeltoMark />}
          label={t('menu.title')}
          tooltip={false}
          className="text-foreground"
          onPointerDown={noteField}
          onKeyDown={noteField}
        />
      }
      minWidth="min-w-56"
      finalFocus={runChosen}
    >
      <FileItems />
      <StyledDropdownMenuSeparator />
      {MENU_SECTIONS.map((section) => (
        <SectionMenu key={section.id} section={section} runRole={choose} />
      ))}
      <StyledDropdownMenuSeparator />
      <QuickSettings />
      <HelpMenu />
      {isDebugMode && <SectionMenu section={DEBUG_MENU} />}
      <StyledDropdownMenuSeparator />
      <StyledDropdownMenuItem onClick={() => run(() => desktopApi().menuQuit())}>
        <LogOut />
        {t('menu.quitVeltoAgents')}
        <DropdownMenuShortcut>{quitKeys}</DropdownMenuShortcut>
      </StyledDropdownMenuItem>
    </PopupMenu>
  );
}
