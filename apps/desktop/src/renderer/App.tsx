/*
 * Draws the whole content of a window: one screen inside the providers, and beside it the dialog
 * hosts that stay mounted whatever that screen is. Screen tests its states in a fixed order, from
 * a start error through splash, onboarding and renewed sign-in to the workspace picker and the
 * ready window. A reset requested in a screen only opens the confirmation held by App; confirming
 * it logs out and then relaunches.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { TooltipProvider } from '@velto/ui';
import { Suspense, useCallback, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ActionRegistryProvider } from './actions/registry.tsx';
import { Button } from './components/ui/button.tsx';
import { ConfirmDialogHost } from './components/ui/confirm-dialog.tsx';
import { HeldDraftDialogHost } from './components/ui/hold-unsaved.tsx';
import { ShareDialogHost } from './components/ui/share-dialog.tsx';
import { showFailure } from './components/ui/show-failure.ts';
import { TextMenu } from './components/ui/text-menu.tsx';
import { ReadyWindow } from './components/window/ReadyWindow.tsx';
import { useAppState } from './components/window/start/app-state.ts';
import { ResetConfirmationDialog } from './components/window/start/ResetConfirmationDialog.tsx';
import { SplashScreen } from './components/window/start/SplashScreen.tsx';
import { useWindowWorkspace } from './components/window/start/use-window-workspace.ts';
import { useDeepLinks } from './components/window/use-deep-links.ts';
import { useSystemWarnings } from './components/window/use-system-warnings.ts';
import { useWindowCloseHandler } from './components/window/use-window-close.ts';
import { useLlmConnections } from './components/window/use-window-data.ts';
import { useNotificationNavigation } from './hooks/use-notifications.ts';
import { desktopApi } from './lib/desktop-api.ts';
import { lazyExport } from './lib/loaded-later.ts';

/**
 * These three screens are imported on demand; while one is loading, the Suspense in App shows the
 * same splash as the start does.
 */
const OnboardingScreen = lazyExport(() => import('./components/onboarding/OnboardingScreen.tsx'), 'OnboardingScreen');
const ReauthScreen = lazyExport(() => import('./components/onboarding/ReauthScreen.tsx'), 'ReauthScreen');
const WorkspacePicker = lazyExport(
  () => import('./components/workspace-creation/WorkspacePicker.tsx'),
  'WorkspacePicker',
);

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

/** Agents, engines and other windows would run on without a workspace, so the application begins anew. */
async function resetApplication(): Promise<void> {
  // Logging out must finish before the relaunch ends this process. If it rejects, no relaunch
  // follows and the error reaches the catch in App.
  await desktopApi().logout();
  await desktopApi().relaunchApp({ unasked: true });
}

/** Decides what a window shows: the way in, or a workspace. */
function Screen({ onReset }: { onReset: () => void }) {
  const { state, error, load, refresh: refreshWorkspaces, select } = useWindowWorkspace();
  const { connections, refresh } = useLlmConnections();
  const { appState, finishOnboarding } = useAppState(connections);
  // All hooks stand above the first return, because React needs the same ones in the same order at
  // each render. It also means that closing and deep links are handled behind the splash and the
  // error.
  useWindowCloseHandler();
  useSystemWarnings();
  useDeepLinks();
  useNotificationNavigation();
  if (error) return <StartError message={error} onRetry={load} />;
  // Tested after the error: a failed load that leaves no state would otherwise show the splash
  // without end.
  if (!state || !connections || appState === 'loading') return <SplashScreen />;
  const { workspaces, workspaceId } = state;
  // A thin client passes no reset handler on to the two screens that take one.
  const reset = desktopApi().isThinClient() ? undefined : onReset;
  // One authenticated connection among several is enough for isConnected, and an empty list gives
  // false.
  if (appState === 'onboarding') {
    return (
      <OnboardingScreen
        isConnected={connections.some(({ isAuthenticated }) => isAuthenticated)}
        onConfigSaved={() => void refresh().catch(showFailure)}
        onComplete={finishOnboarding}
      />
    );
  }
  if (appState === 'reauth') return <ReauthScreen connections={connections} onConnected={refresh} onReset={reset} />;
  // An empty id counts as no workspace, just like a missing one.
  if (!workspaceId) return <WorkspacePicker onSelectWorkspace={select} />;
  return (
    <ReadyWindow
      workspaces={workspaces}
      workspaceId={workspaceId}
      llmConnections={connections}
      refreshLlmConnections={refresh}
      onSelectWorkspace={select}
      onRefreshWorkspaces={refreshWorkspaces}
      onReset={reset}
    />
  );
}

export function App() {
  const [asksForReset, setAsksForReset] = useState(false);
  const askForReset = useCallback(() => setAsksForReset(true), []);
  // The dialog closes before the work begins, which leaves no button for a second confirmation; a
  // failure is shown after it has gone.
  const reset = () => {
    setAsksForReset(false);
    resetApplication().catch(showFailure);
  };
  // The dialogs stand outside the Suspense, so a screen that is still loading doesn't replace them
  // with the splash.
  return (
    <ActionRegistryProvider>
      <TooltipProvider delay={400}>
        <Suspense fallback={<SplashScreen />}>
          <Screen onReset={askForReset} />
        </Suspense>
        <ResetConfirmationDialog open={asksForReset} onConfirm={reset} onCancel={() => setAsksForReset(false)} />
        <ConfirmDialogHost />
        <ShareDialogHost />
        <HeldDraftDialogHost />
        <TextMenu />
      </TooltipProvider>
    </ActionRegistryProvider>
  );
}
