import type { ReactNode } from 'react';
import { Empty, EmptyContent, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '../display/empty.tsx';

interface EntityListEmptyScreenProps {
  icon: ReactNode;
  title: string;
  description?: string;
  /** Buttons. */
  children?: ReactNode;
  className?: string;
}

export function EntityListEmptyScreen({ icon, title, description, children, className }: EntityListEmptyScreenProps) {
  return (
    <Empty className={className}>
      <EmptyHeader>
        <EmptyMedia variant="icon">{icon}</EmptyMedia>
        <EmptyTitle>{title}</EmptyTitle>
        {description && <EmptyDescription>{description}</EmptyDescription>}
      </EmptyHeader>
      {children && <EmptyContent>{children}</EmptyContent>}
    </Empty>
  );
}
