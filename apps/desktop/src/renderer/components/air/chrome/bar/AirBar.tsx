/*
 * Lays out the controls that float over the canvas: a bar along the top and a corner at the lower
 * left. Both read isCompactMode, and between them AirAppPill appears once, in the corner when wide
 * and in the bar when compact. In compact mode the workspace switcher, the connections and the
 * panels move into that pill's menu as NarrowItems, so a control added to the wide bar may need an
 * entry there to stay within reach. The open panel is shared through airPanelAtom.
 */
import { IconButton, PopupSubmenu, StyledDropdownMenuSeparator } from '@velto/ui';
import { useAtom, useSetAtom } from 'jotai';
import { Building2, GraduationCap, History, KeyRound, Plug, Settings, Sparkles, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { airPanelAtom, airSettingsAtom } from '../../../../atoms/air.ts';
import { useAppShellContext } from '../../../../context/AppShellContext.tsx';
import { useUnreadWorkspaces } from '../../../app-shell/workspaces/use-workspace-choices.ts';
import { WorkspaceMenuItems } from '../../../app-shell/workspaces/WorkspaceLists.tsx';
import { WorkspaceSwitcher } from '../../../app-shell/workspaces/WorkspaceSwitcher.tsx';
import { BrowserTabStrip } from '../../../browser/BrowserTabStrip.tsx';
import { AirNotifications } from '../activity/AirNotifications.tsx';
import { MenuEntry } from '../../../ui/menu-entry.tsx';
import { AirAppPill } from './AirAppPill.tsx';
import { AirCanvasPill } from './AirCanvasPill.tsx';
import { AirConnectionsPill, ConnectionItems } from './AirConnectionsPill.tsx';
import { AirUpdateChip } from './AirUpdateChip.tsx';
import { Pill, PillDivider } from './Pill.tsx';

/**
 * Feeds both the buttons of the wide bar and the entries of the narrow menu, in this order. The
 * const assertion keeps the panel names literal, so a misspelt one can fail against the atom's
 * type.
 */
const PANELS = [
  { panel: 'assistant', Icon: Sparkles, labelKey: 'air.assistant.title' },
  { panel: 'connectors', Icon: Plug, labelKey: 'air.palette.connectors' },
  { panel: 'skills', Icon: GraduationCap, labelKey: 'air.palette.skills' },
  { panel: 'runs', Icon: History, labelKey: 'air.runs.title' },
] as const;

function PanelButtons() {
  const { t } = useTranslation();
  // One value stands for all panels, so opening one replaces another: with 'skills' open, a click
  // on runs sets 'runs', and a second click on runs sets null, which closes it.
  const [open, setOpen] = useAtom(airPanelAtom);
  // The assistant's button shows its label as text and therefore has no tooltip. The others get
  // undefined for data-opens-field, which makes React leave the attribute out.
  return PANELS.map(({ panel, Icon, labelKey }) => (
    <IconButton
      key={panel}
      icon={<Icon className={panel === 'assistant' ? 'text-accent-ink' : undefined} />}
      label={t(labelKey)}
      side="bottom"
      isActive={open === panel}
      aria-expanded={open === panel}
      data-opens-field={panel === 'assistant' || undefined}
      className={panel === 'assistant' ? 'text-foreground w-auto gap-1.5 px-2 font-medium' : undefined}
      tooltip={panel !== 'assistant'}
      onClick={() => setOpen(open === panel ? null : panel)}
    >
      {panel === 'assistant' && t(labelKey)}
    </IconButton>
  ));
}

/**
 * Fixes one width for the submenus of the narrow menu, so that they match.
 */
function Submenu({ icon, label, children }: { icon: ReactNode; label: string; children: ReactNode }) {
  return (
    <PopupSubmenu icon={icon} label={label} minWidth="min-w-60">
      {children}
    </PopupSubmenu>
  );
}

function NarrowItems() {
  const { t } = useTranslation();
  // Write access only: an entry here opens its panel, but unlike the buttons it doesn't close one
  // that is already open.
  const openPanel = useSetAtom(airPanelAtom);
  const facts = { unread: useUnreadWorkspaces(), activeProblemKey: undefined };
  // Ends with a separator because AirAppPill puts its page entries straight after these children.
  return (
    <>
      {PANELS.map(({ panel, Icon, labelKey }) => (
        <MenuEntry key={panel} icon={Icon} label={t(labelKey)} onClick={() => openPanel(panel)} />
      ))}
      <Submenu icon={<Building2 />} label={t('workspace.switch')}>
        <WorkspaceMenuItems facts={facts} onDone={() => undefined} />
      </Submenu>
      <Submenu icon={<KeyRound />} label={t('air.connections.default')}>
        <ConnectionItems />
      </Submenu>
      <StyledDropdownMenuSeparator />
    </>
  );
}

/** The pills along the upper edge. Without `onClose` there is no way out in it. */
export function AirBar({ onClose }: { onClose?: () => void }) {
  const { t } = useTranslation();
  // The layout switches on the shell's own flag; the md: classes below only adjust the margins.
  const isWide = !useAppShellContext().isCompactMode;
  const openSettings = useSetAtom(airSettingsAtom);
  // The header spans the full width but lets the pointer through, so the canvas can be used in the
  // gap between the pills. Each Pill turns pointer events on again for itself.
  return (
    <header className="pointer-events-none absolute inset-x-2 top-2 z-10 flex justify-between gap-2 md:inset-x-3 md:top-3">
      <Pill>
        {isWide ? (
          <div className="flex max-w-52 min-w-0 *:h-7 *:shrink *:rounded-sm">
            <WorkspaceSwitcher variant="topbar" />
          </div>
        ) : (
          <AirAppPill>
            <NarrowItems />
          </AirAppPill>
        )}
        <PillDivider />
        <AirCanvasPill />
      </Pill>
      <Pill className="shrink-0">
        {isWide && (
          <>
            <BrowserTabStrip />
            <AirConnectionsPill />
            <PillDivider />
            <PanelButtons />
            <PillDivider />
            <IconButton
              icon={<Settings />}
              label={t('sidebar.settings')}
              side="bottom"
              onClick={() => openSettings('app')}
            />
          </>
        )}
        <AirNotifications />
        {onClose && <IconButton icon={<X />} label={t('air.app.close')} side="bottom" onClick={onClose} />}
      </Pill>
    </header>
  );
}

/** The mark at the lower left. A narrow window has it in the bar. */
export function AirCorner() {
  const isWide = !useAppShellContext().isCompactMode;
  // The chip decides for itself whether there is an update to show, and it stays in compact mode,
  // where only the pill is left out.
  return (
    <>
      <AirUpdateChip />
      {isWide && (
        <Pill className="absolute bottom-3 left-3 z-10">
          <AirAppPill />
        </Pill>
      )}
    </>
  );
}
