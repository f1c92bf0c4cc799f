/*
 * Draws the page of a browser window that has no address yet: a prompt card holding the browser
 * controls, with a menu for the window at their end. Clicks become requests on the toolbar, and
 * their effect comes back through onStateUpdate, which sets the loading and history state of the
 * controls. Each request passes through one attempt function, shared with the menu, so that a
 * rejection from either place ends in the same alert below the controls.
 */
import { DropdownMenu, StyledDropdownMenuContent, StyledDropdownMenuItem } from '@velto/ui';
import { CircleX, EyeOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { BrowserToolbarApi, ToolbarState } from '../../shared/browser-toolbar.ts';
import { BrowserControls } from '../components/browser/BrowserControls.tsx';
import { BrowserEmptyStateCard } from '../components/browser/BrowserEmptyStateCard.tsx';
import { MoreMenuTrigger } from '../components/ui/lists/more-menu-trigger.tsx';

interface WindowMenuProps {
  toolbar: BrowserToolbarApi;
  /** Shows the failure of a request. */
  attempt(request: Promise<void>): void;
}

function WindowMenu({ toolbar, attempt }: WindowMenuProps) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // What the subscription returns becomes the effect's cleanup. The handler calls setOpen and not
  // change, so a close that the toolbar forces is not reported back to it from here.
  useEffect(() => toolbar.onForceCloseMenu(() => setOpen(false)), [toolbar]);
  // The menu is controlled: without setOpen it would stay as it was. The toolbar is told both of
  // opening and of closing.
  const change = (open: boolean) => {
    setOpen(open);
    attempt(toolbar.setMenuGeometry(open));
  };
  return (
    <DropdownMenu open={isOpen} onOpenChange={change}>
      <MoreMenuTrigger side="bottom" />
      <StyledDropdownMenuContent align="end">
        <StyledDropdownMenuItem onClick={() => attempt(toolbar.hideWindow())}>
          <EyeOff />
          {t('browser.hideWindow')}
        </StyledDropdownMenuItem>
        <StyledDropdownMenuItem variant="destructive" onClick={() => attempt(toolbar.closeWindowEntirely())}>
          <CircleX />
          {t('browser.terminate')}
        </StyledDropdownMenuItem>
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}

/** What a browser window shows until it has an address. At the top, the controls would double the browser's own. */
export function StartPage({ toolbar, firstState }: { toolbar: BrowserToolbarApi; firstState?: ToolbarState }) {
  // The prop counts for the first draw alone; later states come from the subscription below. Until
  // there is one, the controls get undefined for loading and history.
  const [state, setState] = useState(firstState);
  const [failure, setFailure] = useState<string>();
  useEffect(() => toolbar.onStateUpdate(setState), [toolbar]);
  // Catches rejections, so a failed request shows its message and does not become an unhandled
  // rejection. A later failure replaces the message.
  const attempt = (request: Promise<void>) => void request.catch((error: Error) => setFailure(error.message));
  return (
    <div className="bg-background text-foreground flex min-h-dvh flex-col">
      <BrowserEmptyStateCard onPromptSelect={({ full }) => attempt(toolbar.launch(full, String(Date.now())))}>
        <BrowserControls
          className="mt-2 w-full border-b-0 px-0"
          url=""
          loading={state?.isLoading}
          canGoBack={state?.canGoBack}
          canGoForward={state?.canGoForward}
          onNavigate={(url) => attempt(toolbar.navigate(url))}
          onGoBack={() => attempt(toolbar.goBack())}
          onGoForward={() => attempt(toolbar.goForward())}
          onReload={() => attempt(toolbar.reload())}
          onStop={() => attempt(toolbar.stop())}
          trailingContent={<WindowMenu toolbar={toolbar} attempt={attempt} />}
        />
        {failure && (
          <p role="alert" className="text-destructive p-3 text-center text-sm">
            {failure}
          </p>
        )}
      </BrowserEmptyStateCard>
    </div>
  );
}
