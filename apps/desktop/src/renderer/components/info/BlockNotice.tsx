import { SOURCE_REQUIRES_AUTHENTICATION } from '@velto/shared/sources/types';
import { useTranslation } from 'react-i18next';
import { LoadingIndicator } from '../ui/display/loading-indicator.tsx';

interface BlockNoticeProps {
  loading?: boolean;
  text?: string;
  /** Said in place of a source's refusal to answer before a sign-in. */
  signInKey: string;
}

/** Stands in for a list or table that has nothing to show. */
export function BlockNotice({ loading, text, signInKey }: BlockNoticeProps) {
  const { t } = useTranslation();
  if (loading) return <LoadingIndicator className="py-8" />;
  return (
    <p className="text-muted px-4 py-4 wrap-anywhere whitespace-pre-line">
      {text === SOURCE_REQUIRES_AUTHENTICATION ? t(signInKey) : text}
    </p>
  );
}
