/*
 * Lists sources in a drawer, where each can be switched on or off. The selection belongs to the
 * caller: a row only reports its slug, and is drawn as on when `selectedSlugs` comes back with it.
 * Only the open state and the filter are kept here.
 */
import type { LoadedSource } from '@velto/shared/sources/types';
import { Circle, CircleCheck } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { SourceAvatar } from '../../entities/avatars/SourceAvatar.tsx';
import { DRAWER_ROW, FilterField, PickerDrawer } from '../toolbar/PickerDrawer.tsx';
import type { SlugSelectorProps } from './SlugSelectorPopover.tsx';

export function CompactSourceSelector(props: SlugSelectorProps & { sources: LoadedSource[] }) {
  const { sources, selectedSlugs, onToggleSlug, children } = props;
  const { t } = useTranslation();
  const [open, setOpen] = useState(false);
  const [filter, setFilter] = useState('');
  // Ignores case and outer spaces, so " NOT " finds "Notes". A blank filter becomes an empty
  // string, which every name includes, and shows all sources.
  const shown = sources.filter(({ config }) => config.name.toLowerCase().includes(filter.trim().toLowerCase()));
  // Clears the filter on opening as well as on closing, so no old search hides sources the next
  // time.
  const changeOpen = (next: boolean) => {
    setOpen(next);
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
