/*
 * Two popovers for picking sources or skills, each a thin wrapper that turns its records into rows
 * keyed by slug and hands them to one shared filterable select. The select reports a whole new
 * list, while the owner wants single toggles, so both pass their props through the same adapter.
 * The selection stays with the owner: nothing here stores it, and a choice shows once new selected
 * slugs come back in.
 */
import type { LoadedSkill } from '@velto/shared/skills/types';
import type { LoadedSource } from '@velto/shared/sources/types';
import type { Side, TriggerElement } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { SkillAvatar } from '../../entities/avatars/SkillAvatar.tsx';
import { SourceAvatar } from '../../entities/avatars/SourceAvatar.tsx';
import { FilterableSelectPopover } from '../../ui/pickers/filterable-select-popover.tsx';

export interface SlugSelectorProps {
  /** The trigger. */
  children: TriggerElement;
  selectedSlugs: string[];
  onToggleSlug: (slug: string) => void;
  side?: Side;
}

/** The owner hears of the one slug that changed, so those that have no row stay as they are. */
function asToggles({ selectedSlugs, onToggleSlug, children, side }: SlugSelectorProps) {
  const onValueChange = (next: string[]) => {
    // An added slug is looked for first, then a removed one. With a and b selected, a next list of
    // a, b, c toggles c, and a next list of only a toggles b. If several differ, just the first is
    // reported.
    const toggled =
      next.find((slug) => !selectedSlugs.includes(slug)) ?? selectedSlugs.find((slug) => !next.includes(slug));
    // Two lists with the same slugs toggle nothing.
    if (toggled !== undefined) onToggleSlug(toggled);
  };
  return { value: selectedSlugs, onValueChange, children, side };
}

export function SourceSelectorPopover({ sources, ...props }: SlugSelectorProps & { sources: LoadedSource[] }) {
  const { t } = useTranslation();
  const items = sources.map((source) => ({
    value: source.config.slug,
    label: source.config.name,
    icon: <SourceAvatar source={source} size="sm" />,
  }));
  const emptyText = items.length === 0 ? t('composer.noSources') : undefined;
  return (
    <FilterableSelectPopover
      {...asToggles(props)}
      items={items}
      placeholder={t('composer.searchSources')}
      firstRowMark="source-dropdown-item-first"
      emptyText={emptyText}
    />
  );
}

export function SkillSelectorPopover(props: SlugSelectorProps & { skills: LoadedSkill[]; workspaceId?: string }) {
  const { t } = useTranslation();
  const items = props.skills.map((skill) => ({
    value: skill.slug,
    label: skill.metadata.name,
    icon: <SkillAvatar skill={skill} size="sm" workspaceId={props.workspaceId} />,
  }));
  const emptyText = items.length === 0 ? t('composer.noSkills') : undefined;
  return (
    <FilterableSelectPopover
      {...asToggles(props)}
      items={items}
      placeholder={t('composer.searchSkills')}
      emptyText={emptyText}
    />
  );
}
