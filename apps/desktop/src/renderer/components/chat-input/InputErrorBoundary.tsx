/*
 * Catches an error thrown while its children render and shows a card in their place with ways to
 * go on. The failure is kept in state until the reset key changes or the user asks for another
 * try, and both mount the children anew. The error itself is logged and reported along with the
 * session id.
 */
import { CircleAlert } from 'lucide-react';
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { reportError } from '../../lib/error-reporter.ts';
import { Button } from '../ui/button.tsx';
import { reloadPage } from '../ui/leave-page.ts';

interface InputErrorBoundaryProps {
  sessionId?: string;
  /** A change brings a failed input back. */
  resetKey: string;
  onClearDraft?: () => void;
  children: ReactNode;
}

interface InputErrorBoundaryState {
  hasFailed: boolean;
  resetKey: string;
}

interface InputErrorFallbackProps {
  onRetry: () => void;
  onClearDraft: () => void;
}

function InputErrorFallback({ onRetry, onClearDraft }: InputErrorFallbackProps) {
  const { t } = useTranslation();
  return (
    <div role="alert" className="ring-destructive/50 rounded-xl p-4 ring-1 ring-inset">
      <p className="text-destructive-ink flex items-center gap-2 font-semibold">
        <CircleAlert className="size-4" />
        {t('chat.inputFailedTitle')}
      </p>
      <p className="text-muted mt-1">{t('chat.inputFailedDescription')}</p>
      <div className="mt-3 flex gap-2">
        <Button size="sm" onClick={onRetry}>
          {t('common.retry')}
        </Button>
        <Button size="sm" variant="outline" onClick={onClearDraft}>
          {t('chat.clearDraft')}
        </Button>
        <Button size="sm" variant="ghost" onClick={() => void reloadPage()}>
          {t('common.reload')}
        </Button>
      </div>
    </div>
  );
}

/** Keeps a failing composer from taking the conversation above it down. */
export class InputErrorBoundary extends Component<InputErrorBoundaryProps, InputErrorBoundaryState> {
  override state = { hasFailed: false, resetKey: this.props.resetKey };

  /**
   * Runs before every render, so the last key has to be kept in state to see a change: with 'a'
   * stored, 'a' again returns null and a failure stays, while 'b' clears it and is stored.
   */
  static getDerivedStateFromProps({ resetKey }: InputErrorBoundaryProps, state: InputErrorBoundaryState) {
    return resetKey === state.resetKey ? null : { hasFailed: false, resetKey };
  }

  /**
   * Merged into the state, so the stored key survives the failure.
   */
  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    console.error('[InputErrorBoundary] Composer crashed:', error);
    const { sessionId } = this.props;
    reportError(error, { tags: { errorSource: 'chat-input' }, extra: { sessionId, componentStack } });
  }

  override render() {
    if (!this.state.hasFailed) return this.props.children;
    const retry = () => this.setState({ hasFailed: false });
    // The draft is cleared along with the retry, since the same text could make the composer fail
    // again.
    const clearDraft = () => {
      this.props.onClearDraft?.();
      retry();
    };
    return <InputErrorFallback onRetry={retry} onClearDraft={clearDraft} />;
  }
}
