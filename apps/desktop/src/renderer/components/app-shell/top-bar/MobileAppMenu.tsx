/*
 * Shows the menu of a narrow window as a sheet that slides up from below, with pages stacked on
 * one another. MobileAppMenu holds the element the sheet is rendered into, which doubles as its
 * open state, and keeps the sheet mounted for its way out. Sheet holds the stack of page ids, and
 * a row either pushes another page or carries out its action. Closing gives the focus back to the
 * button.
 */
import { IconButton, useRegisterDismissibleLayer, VeltoMark, type DismissibleLayerRegistration } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { useSetAtom } from 'jotai';
import { useCallback, useMemo, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { routes } from '../../../../shared/routes.ts';
import { useActionRegistry } from '../../../actions/registry.tsx';
import { settingsScopeAtom } from '../../../atoms/shell.ts';
import { useNavigation } from '../../../context/NavigationContext.tsx';
import { checkForUpdates } from '../../../hooks/desktop/use-update-checker.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useLeavingOne } from '../../../lib/use-leaving.ts';
import { getOfferedSettingsItems } from '../../../pages/settings/page-table.ts';
import { MenuIcon } from '../../ui/menu-icon.tsx';
import { DEBUG_COMMANDS, hasUpdater, run, tellVersion, useDebugMode } from './menu-commands.ts';
import { buildMobileMenuPages, type MobileMenuPageId, type MobileMenuRow } from './mobile-menu-pages.ts';
import { MobileMenuItem, MobileMenuPage } from './MobileMenuPage.tsx';

/**
 * Has to match duration-250 on the sheet below: a shorter time would unmount it in mid-slide, a
 * longer one would keep it after it is out of sight.
 */
const SLIDE_MS = 250;

interface SheetProps {
  isDebugMode: boolean;
  isLeaving: boolean;
  onClose: () => void;
}

interface RowProps extends MobileMenuRow {
  onPush: (page: MobileMenuPageId) => void;
  onClose: () => void;
}

function Row({ iconName, labelKey, action, onPush, onClose }: RowProps) {
  const { t } = useTranslation();
  const registry = useActionRegistry();
  const { navigate } = useNavigation();
  const setSettingsScope = useSetAtom(settingsScopeAtom);
  const activate = () => {
    // Returns before onClose, as the sheet has to stay open for the page that is pushed.
    if (action.kind === 'navigate') return onPush(action.to);
    if (action.kind === 'debug') return run(DEBUG_COMMANDS[action.id]!);
    if (action.kind === 'command') registry.execute(action.id);
    else if (action.kind === 'url') run(() => desktopApi().openUrl(action.url));
    else if (action.kind === 'about') run(tellVersion);
    else if (action.kind === 'update') run(checkForUpdates);
    else {
      // A page of both scopes would else be that of the workspace, if its settings were open last.
      setSettingsScope('app');
      navigate(routes.view.settings(action.subpage));
    }
    return onClose();
  };
  const getAffordance = () => {
    if (action.kind === 'navigate') return 'chevron';
    return action.kind === 'url' ? 'external' : undefined;
  };
  const icon = iconName && <MenuIcon name={iconName} className="text-muted size-5" />;
  return <MobileMenuItem icon={icon} label={t(labelKey)} affordance={getAffordance()} onClick={activate} />;
}

/** Adds nothing to the window's history: a step back on closing would undo what the chosen row has opened. */
function Sheet({ isDebugMode, isLeaving, onClose }: SheetProps) {
  const { t } = useTranslation();
  // The last id is the page on top. The root is never removed, so the stack is never empty.
  const [stack, setStack] = useState<MobileMenuPageId[]>(['root']);
  const settingsItems = getOfferedSettingsItems();
  const pages = buildMobileMenuPages({ isDebugMode, canUpdate: hasUpdater(), settingsItems });
  // Pushing the page that is already on top changes nothing, so a double tap can't put the same
  // id, and with it the same React key, on the stack twice in a row.
  const push = (page: MobileMenuPageId) => setStack((open) => (open.at(-1) === page ? open : [...open, page]));
  const pop = useCallback(() => setStack((open) => (open.length > 1 ? open.slice(0, -1) : open)), []);
  // Set during render, so React renders again at once with the root alone; the length check keeps
  // this from repeating without end.
  if (isLeaving && stack.length > 1) setStack(['root']);
  const canBack = stack.length > 1;
  // Made anew when canBack changes, which is when the first page opens above the root or the last
  // one goes, and not for the pages between.
  const layer = useMemo<DismissibleLayerRegistration>(() => {
    const back = () => {
      pop();
      return true;
    };
    return { id: 'mobile-app-menu', type: 'modal', close: onClose, canBack: () => canBack, back };
  }, [canBack, pop, onClose]);
  // Null while leaving, so that a sheet already on its way out isn't registered as a layer to
  // dismiss.
  useRegisterDismissibleLayer(isLeaving ? null : layer);
  return (
    <div
      data-layer={!isLeaving || undefined}
      inert={isLeaving}
      aria-hidden={isLeaving}
      role="dialog"
      aria-label={t('menu.title')}
      className="absolute inset-0 z-40 overflow-clip"
    >
      <div
        className="absolute inset-0 bg-[rgb(0_0_0/0.24)] transition-opacity duration-180 inert:opacity-0 starting:opacity-0"
        onClick={onClose}
      />
      <div className="absolute inset-0 transition-[translate] duration-250 ease-out inert:translate-y-full starting:translate-y-full">
        {stack.map((id, index) => (
          <MobileMenuPage
            key={id}
            title={t(pages[id].titleKey)}
            isOnTop={index === stack.length - 1}
            onBack={index > 0 ? pop : undefined}
            onClose={onClose}
          >
            {pages[id].rows.map((row) => (
              <Row key={row.labelKey} {...row} onPush={push} onClose={onClose} />
            ))}
          </MobileMenuPage>
        ))}
      </div>
    </div>
  );
}

/** The application's menu in a narrow window: a sheet of pages over all but the top bar. */
export function MobileAppMenu() {
  const { t } = useTranslation();
  const isDebugMode = useDebugMode();
  const trigger = useRef<HTMLButtonElement>(null);
  // Null means closed; otherwise it is the element that the sheet is portalled into.
  const [target, setTarget] = useState<Element | null>(null);
  // Outlasts target by the time of the slide, so the sheet can still be rendered as leaving after
  // target has become null.
  const sheet = useLeavingOne(target, SLIDE_MS);
  // The empty dependencies keep this function the same between renders, and Sheet's layer isn't
  // made anew on its account.
  const close = useCallback(() => {
    setTarget(null);
    takeFocus(trigger.current);
  }, []);
  // Looked up on each opening, with the body as fallback if the page has no menu root.
  const open = () => setTarget(document.querySelector('[data-mobile-menu-root]') ?? document.body);
  return (
    <>
      <IconButton
        ref={trigger}
        icon={<VeltoMark />}
        label={t('menu.title')}
        tooltip={false}
        aria-haspopup="dialog"
        aria-expanded={target !== null}
        isActive={target !== null}
        className="text-foreground"
        onClick={target ? close : open}
      />
      {sheet &&
        createPortal(<Sheet isDebugMode={isDebugMode} isLeaving={sheet.isLeaving} onClose={close} />, sheet.item)}
    </>
  );
}
