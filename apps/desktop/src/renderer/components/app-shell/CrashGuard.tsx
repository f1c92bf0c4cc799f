/*
 * Catches errors thrown while its children render, reports them and shows a page with two ways out
 * in their place. Errors in event handlers and in promises do not come through here, as React's
 * error boundaries do not see them.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { reportError } from '../../lib/error-reporter.ts';
import { startPageAddress } from '../../lib/navigation/window-address.ts';
import { Button } from '../ui/button.tsx';

/** Outside the providers, which may be what failed: texts come straight from the translations. */
function CrashFallback() {
  // Both buttons load a page, since nothing sets hasFailed back. Going to the start page replaces
  // the address, so that the back button does not return to the one that failed.
  return (
    <main role="alert" className="flex h-full flex-col items-center justify-center gap-2 p-8 text-center">
      <p className="text-lg font-semibold">{i18n.t('crash.somethingWentWrong')}</p>
      <p className="text-muted">{i18n.t('crash.restartPrompt')}</p>
      <div className="mt-3 flex gap-2">
        <Button onClick={() => location.reload()}>{i18n.t('crash.reload')}</Button>
        <Button variant="outline" onClick={() => location.replace(startPageAddress(location.search))}>
          {i18n.t('crash.toStartPage')}
        </Button>
      </div>
    </main>
  );
}

export class CrashGuard extends Component<{ children: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  /**
   * Runs before the fallback is drawn; reporting waits for componentDidCatch, where side effects
   * are allowed.
   */
  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    reportError(error, { extra: { componentStack } });
  }

  override render() {
    return this.state.hasFailed ? <CrashFallback /> : this.props.children;
  }
}
