import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { TooltipProvider } from '@velto/ui';
import { useStore } from 'jotai';
import { useCallback, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ActionRegistryProvider } from './actions/registry.tsx';
import { windowWorkspaceIdAtom } from './atoms/sessions.ts';
import { ApiKeyScreen } from './components/onboarding/ApiKeyScreen.tsx';
import { Button } from './components/ui/button.tsx';
import { ConfirmDialogHost } from './components/ui/confirm-dialog.tsx';
import { ShareDialogHost } from './components/ui/share-dialog.tsx';
import { findWindowWorkspace, type WindowWorkspace } from './components/window/find-workspace.ts';
import { ReadyWindow } from './components/window/ReadyWindow.tsx';
import { SplashScreen } from './components/window/SplashScreen.tsx';
import { TextMenu } from './components/window/TextMenu.tsx';
import { useSystemWarnings } from './components/window/use-system-warnings.ts';
import { useWindowCloseHandler } from './components/window/use-window-close.ts';
import { useLlmConnections } from './components/window/use-window-data.ts';
import { formatSessionLoadFailure } from './lib/connection/index.ts';
import { desktopApi } from './lib/desktop-api.ts';

function useWindowWorkspace() {
  const store = useStore();
  const [state, setState] = useState<WindowWorkspace | null>(null);
  const [error, setError] = useState<string>();
  const show = useCallback(
    (next: WindowWorkspace) => {
      store.set(windowWorkspaceIdAtom, next.workspaceId);
      setState(next);
      setError(undefined);
    },
    [store],
  );
  const load = useCallback(
    () => findWindowWorkspace().then(show, (failure) => setError(formatSessionLoadFailure(failure))),
    [show],
  );
  useEffect(() => void load(), [load]);

  const select = useCallback(
    async (workspaceId: string, openInNewWindow = false) => {
      if (openInNewWindow) return desktopApi().openWorkspace(workspaceId);
      if (!state || workspaceId === state.workspaceId) return undefined;
      await desktopApi().switchWorkspace(workspaceId);
      // What panels show belongs to the old workspace; the page begins anew with the new one.
      const address = new URLSearchParams({ workspaceId });
      location.search = String(address);
      return undefined;
    },
    [state],
  );
  return { state, error, load, select };
}

function StartError({ message, onRetry }: { message: string; onRetry: () => void }) {
  const { t } = useTranslation();
  return (
    <main role="alert" className="flex h-full flex-col items-center justify-center gap-3 p-8 text-center">
      <h1 className="text-lg font-semibold">{t('errors.startFailed')}</h1>
      <p className="text-muted max-w-md [overflow-wrap:anywhere]">{translateEngineText(message)}</p>
      <Button className="mt-2" onClick={onRetry}>
        {t('common.retry')}
      </Button>
    </main>
  );
}

/** Decides what a window shows: the way in, or a workspace. */
function Screen() {
  const { state, error, load, select } = useWindowWorkspace();
  const { connections, refresh } = useLlmConnections();
  useWindowCloseHandler();
  useSystemWarnings();
  if (error) return <StartError message={error} onRetry={() => void load()} />;
  if (!state || !connections) return <SplashScreen />;
  if (connections.length === 0) return <ApiKeyScreen onConnected={refresh} />;
  return (
    <ReadyWindow
      key={state.workspaceId}
      {...state}
      llmConnections={connections}
      refreshLlmConnections={refresh}
      onSelectWorkspace={select}
      onRefreshWorkspaces={load}
    />
  );
}

export function App() {
  return (
    <ActionRegistryProvider>
      <TooltipProvider delay={400}>
        <Screen />
        <ConfirmDialogHost />
        <ShareDialogHost />
        <TextMenu />
      </TooltipProvider>
    </ActionRegistryProvider>
  );
}
