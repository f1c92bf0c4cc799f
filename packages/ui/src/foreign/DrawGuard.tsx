import { Component, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../cn.ts';
import { LongText } from './LongText.tsx';

export function PlainText({ text, className }: { text: ReactNode; className?: string }) {
  const { t } = useTranslation();
  return (
    <div className={cn('py-1', className)}>
      <p className="text-faint mb-1 text-sm">{t('foreign.plainText')}</p>
      <div className="[overflow-wrap:anywhere] whitespace-break-spaces">
        {typeof text === 'string' ? <LongText>{text}</LongText> : text}
      </div>
    </div>
  );
}

interface DrawGuardProps {
  /** Shown as it is when the children fail. */
  text: string;
  /** The children get another try when it changes. */
  resetKey?: unknown;
  /** Of the plain text. */
  className?: string;
  /** In place of the plain text. */
  fallback?: ReactNode;
  children: ReactNode;
}

interface DrawGuardState {
  hasFailed: boolean;
  resetKey?: unknown;
}

/** Keeps a failure to draw with the one thing that caused it. */
export class DrawGuard extends Component<DrawGuardProps, DrawGuardState> {
  override state: DrawGuardState = { hasFailed: false, resetKey: this.props.resetKey };

  static getDerivedStateFromProps({ resetKey }: DrawGuardProps, state: DrawGuardState) {
    return resetKey === state.resetKey ? null : { hasFailed: false, resetKey };
  }

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override render() {
    const { text, className, fallback, children } = this.props;
    return this.state.hasFailed ? (fallback ?? <PlainText text={text} className={className} />) : children;
  }
}
