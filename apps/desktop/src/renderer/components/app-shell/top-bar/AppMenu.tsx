/*
 * Shows the mobile menu in compact mode, else the desktop one, also without a shell context.
 */
import { useOptionalAppShellContext } from '../../../context/AppShellContext.tsx';
import { DesktopAppMenu } from './DesktopAppMenu.tsx';
import { MobileAppMenu } from './MobileAppMenu.tsx';

export const AppMenu = () => (useOptionalAppShellContext()?.isCompactMode ? <MobileAppMenu /> : <DesktopAppMenu />);
