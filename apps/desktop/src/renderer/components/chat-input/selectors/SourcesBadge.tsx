/*
 * Shows which sources are on as a small badge in the toolbar and opens a selector to switch them.
 * The badge picks a drawer in compact mode and the popover otherwise, and wraps itself as the
 * trigger of either. Both get the owner's slugs and toggle callback, so a change travels up to the
 * owner and returns as new props. The drawer's own state is just whether it is open and what its
 * filter holds.
 */
import type { LoadedSource } from '@velto/shared/sources/types';
import { Circle, CircleCheck, Plug } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { SourceAvatar } from '../../entities/avatars/SourceAvatar.tsx';
import { FreeFormInputContextBadge } from '../toolbar/ContextBadge.tsx';
import { DRAWER_ROW, FilterField, PickerDrawer } from '../toolbar/PickerDrawer.tsx';
import { SourceSelectorPopover, type SlugSelectorProps } from './SlugSelectorPopover.tsx';

export function CompactSourceSelector(props: SlugSelectorProps & { sources: LoadedSource[] }) {
  const { sources, selectedSlugs, onToggleSlug, children } = props;
  const { t } = useTranslation();
  const [open, setOpen] = useState(false);
  const [filter, setFilter] = useState('');
  // An empty or blank filter matches every name, since each string includes the empty one. Only
  // the name is searched, not the slug.
  const shown = sources.filter(({ config }) => config.name.toLowerCase().includes(filter.trim().toLowerCase()));
  const changeOpen = (next: boolean) => {
    setOpen(next);
    // Cleared on opening as well as on closing, so the drawer never opens on a list narrowed by an
    // earlier search. Toggling a row doesn't pass here, so several sources can be switched in one
    // go.
    setFilter('');
  };
  return (
    <PickerDrawer open={open} onOpenChange={changeOpen} trigger={children} title={t('chat.sourcesTooltip')}>
      {sources.length > 0 && (
        <FilterField value={filter} onChange={setFilter} placeholder={t('composer.searchSources')} />
      )}
      {shown.length === 0 && (
        <p className="text-faint p-3">{t(sources.length > 0 ? 'common.noResults' : 'composer.noSources')}</p>
      )}
      {shown.map((source) => {
        const { slug, name } = source.config;
        const isOn = selectedSlugs.includes(slug);
        return (
          <button
            key={slug}
            type="button"
            aria-pressed={isOn}
            className={DRAWER_ROW}
            onClick={() => onToggleSlug(slug)}
          >
            <SourceAvatar source={source} />
            <span className="flex-1 truncate">{name}</span>
            {isOn ? <CircleCheck className="text-accent-ink" /> : <Circle className="text-ghost" />}
          </button>
        );
      })}
    </PickerDrawer>
  );
}

const MAX_AVATARS = 3;

interface SourcesBadgeProps extends Omit<SlugSelectorProps, 'children'> {
  sources: LoadedSource[];
  compactMode?: boolean;
  isExpanded?: boolean;
}

/** The sources that are on, as a stack that opens their selector. */
export function SourcesBadge({ compactMode, isExpanded, ...props }: SourcesBadgeProps) {
  const { t } = useTranslation();
  // Goes through the sources, not the slugs: a selected slug without a loaded source is neither
  // drawn nor counted.
  const on = props.sources.filter(({ config }) => props.selectedSlugs.includes(config.slug));
  // Both take the same props, so the element below fits either. A change of mode swaps the
  // component, which starts again closed.
  const Selector = compactMode ? CompactSourceSelector : SourceSelectorPopover;
  const name = t('chat.sourcesTooltip');
  // With five sources on, this draws three avatars and "+2"; with three, no number follows.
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
