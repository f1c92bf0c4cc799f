/*
 * Draws the "more" menu of a page header: the page's own items, if it has some, and below them one
 * that opens the page in a separate window.
 */
import {
  DropdownMenu,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '@velto/ui';
import { AppWindow } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { MoreMenuTrigger } from '../lists/more-menu-trigger.tsx';

interface HeaderMenuProps {
  /** The page's own route, for opening it in a window of its own. */
  route: string;
  children?: ReactNode;
}

export function OpenInNewWindow({ route }: { route: string }) {
  const { t } = useTranslation();
  const link = `velto://${route}${route.includes('?') ? '&' : '?'}window=focused`;
  // The menu does not wait for the window; a failure goes to the error reporter instead of being
  // an unhandled rejection.
  return (
    <StyledDropdownMenuItem onClick={() => void desktopApi().openUrl(link).catch(reportError)}>
      <AppWindow />
      {t('sessionMenu.openInNewWindow')}
    </StyledDropdownMenuItem>
  );
}

export function HeaderMenu({ route, children }: HeaderMenuProps) {
  // The separator depends on the children, so that a menu without them does not begin with a line.
  return (
    <DropdownMenu>
      <MoreMenuTrigger data-header-menu />
      <StyledDropdownMenuContent align="end">
        {children}
        {children && <StyledDropdownMenuSeparator />}
        <OpenInNewWindow route={route} />
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
