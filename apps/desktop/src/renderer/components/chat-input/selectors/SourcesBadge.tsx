import type { LoadedSource } from '@velto/shared/sources/types';
import { Plug } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { SourceAvatar } from '../../entities/avatars/SourceAvatar.tsx';
import { FreeFormInputContextBadge } from '../toolbar/ContextBadge.tsx';
import { CompactSourceSelector } from './CompactSourceSelector.tsx';
import { SourceSelectorPopover, type SlugSelectorProps } from './SlugSelectorPopover.tsx';

const MAX_AVATARS = 3;

interface SourcesBadgeProps extends Omit<SlugSelectorProps, 'children'> {
  sources: LoadedSource[];
  compactMode?: boolean;
  isExpanded?: boolean;
}

/** The sources that are on, as a stack that opens their selector. */
export function SourcesBadge({ compactMode, isExpanded, ...props }: SourcesBadgeProps) {
  const { t } = useTranslation();
  const on = props.sources.filter(({ config }) => props.selectedSlugs.includes(config.slug));
  const Selector = compactMode ? CompactSourceSelector : SourceSelectorPopover;
  const name = t('chat.sourcesTooltip');
  const stack = (
    <span className="flex shrink-0 items-center -space-x-1">
      {on.slice(0, MAX_AVATARS).map((source) => (
        <SourceAvatar key={source.config.slug} source={source} size="xs" className="bg-input" />
      ))}
      {on.length > MAX_AVATARS && <span className="pl-2 text-xs">+{on.length - MAX_AVATARS}</span>}
    </span>
  );
  return (
    <Selector {...props} side="top">
      <FreeFormInputContextBadge
        icon={on.length > 0 ? stack : <Plug strokeWidth={1.75} />}
        label={on.length === 1 ? on[0]!.config.name : name}
        aria-label={name}
        tooltip={name}
        hasSelection={on.length > 0}
        isExpanded={isExpanded}
        showChevron
      />
    </Selector>
  );
}
