import { Spinner } from '@velto/ui';
import { Component, Suspense, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { reportError } from '../../../lib/error-reporter.ts';
import { Button } from '../../ui/button.tsx';
import { Empty, EmptyTitle } from '../../ui/display/empty.tsx';
import { reloadPage } from '../../ui/leave-page.ts';

function Failure() {
  const { t } = useTranslation();
  return (
    <Empty role="alert">
      <EmptyTitle>{t('auth.somethingWentWrong')}</EmptyTitle>
      {/* A browser never asks again for code that failed to load. */}
      <Button variant="outline" onClick={() => void reloadPage()}>
        {t('common.reload')}
      </Button>
    </Empty>
  );
}

/** Most screens are there before it shows. */
const LOADING = (
  <div className="text-faint m-auto animate-[fade-in_150ms_300ms_both]">
    <Spinner />
  </div>
);

interface ScreenBoundaryProps {
  /** Stands in for the screen's own header, so that there is always a way back. */
  header?: ReactNode;
  children: ReactNode;
}

/** Waits for a screen's code, and keeps its failure from taking the window down. */
export class ScreenBoundary extends Component<ScreenBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown) {
    reportError(error);
  }

  override render() {
    const { header, children } = this.props;
    const standIn = (
      <>
        {header}
        {this.state.hasFailed ? <Failure /> : LOADING}
      </>
    );
    return this.state.hasFailed ? standIn : <Suspense fallback={standIn}>{children}</Suspense>;
  }
}
