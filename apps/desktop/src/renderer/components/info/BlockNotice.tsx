import { LoadingIndicator } from '../ui/display/loading-indicator.tsx';

interface BlockNoticeProps {
  loading?: boolean;
  text?: string;
}

/** Stands in for a list or table that has nothing to show. */
export function BlockNotice({ loading, text }: BlockNoticeProps) {
  if (loading) return <LoadingIndicator className="py-8" />;
  return <p className="text-muted px-4 py-4 wrap-anywhere whitespace-pre-line">{text}</p>;
}
