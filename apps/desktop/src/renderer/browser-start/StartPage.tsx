import { useEffect, useState } from 'react';
import type { BrowserToolbarApi, ToolbarState } from '../../shared/browser-toolbar.ts';
import { BrowserControls } from '../components/browser/BrowserControls.tsx';
import { BrowserEmptyStateCard } from '../components/browser/BrowserEmptyStateCard.tsx';
import { WindowMenu } from './WindowMenu.tsx';

/** What a browser window shows until it has an address. At the top, the controls would double the browser's own. */
export function StartPage({ toolbar, firstState }: { toolbar: BrowserToolbarApi; firstState?: ToolbarState }) {
  const [state, setState] = useState(firstState);
  const [failure, setFailure] = useState<string>();
  useEffect(() => toolbar.onStateUpdate(setState), [toolbar]);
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
