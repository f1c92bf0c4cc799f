/*
 * Draws the searchable list of a workspace's skills and turns each loaded skill into the icon,
 * title, badges and menu of its row. The skills come from `useSkills`, and whatever else that hook
 * returns goes to the placeholder for an empty list. A skill's slug is its id throughout: it keys
 * the row, forms the route that a click opens and is compared with the route's details to mark the
 * open row. The menu's actions come from `useResourceActions`, whose `dialog` has to be drawn here
 * too, or renaming would show nothing.
 */
import type { LoadedSkill } from '@velto/shared/skills/types';
import { GraduationCap } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { skillSelection } from '../../atoms/entities/entity-selection.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useSkills } from '../../hooks/use-workspace-entities.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import type { NavigatorProps } from '../../lib/navigation/page-id.ts';
import { SkillAvatar } from '../entities/avatars/SkillAvatar.tsx';
import { EntityPanel } from '../entities/EntityPanel.tsx';
import { AddButton, ListPlaceholder } from '../panel/list-parts.tsx';
import { EntityListBadge } from '../ui/entity/entity-list-badge.tsx';
import { READ_ONLY_SKILL, SkillMenu } from './ResourceMenus.tsx';
import { useResourceActions } from './use-resource-actions.tsx';

const getId = ({ slug }: LoadedSkill) => slug;
/**
 * An empty name counts as a missing one: slug "notes" with name "" is titled "notes".
 */
const getName = ({ slug, metadata }: LoadedSkill) => metadata.name || slug;
/**
 * `join` writes a missing field as empty text, so the word "undefined" can't be found by a search.
 */
const getSearchText = ({ slug, metadata }: LoadedSkill) => [metadata.name, slug, metadata.description].join(' ');
const open = ({ slug }: LoadedSkill) => navigate(routes.view.skills(slug));

export function SkillsListPanel({ state: { details } }: NavigatorProps<'skills'>) {
  const { t } = useTranslation();
  const { activeWorkspaceId, openAddSkill } = useAppShellContext();
  const { skills, ...load } = useSkills(activeWorkspaceId);
  const { actionsOf, dialog } = useResourceActions('skill');
  // Shared by the add button and the empty state, so that both offer the same two ways to get a
  // skill.
  const add = {
    onBrowseCatalog: () => navigate(routes.view.skillsCatalog()),
    addLabel: t('sidebarMenu.addSkill'),
    onAdd: openAddSkill,
  };
  const mapItem = (skill: LoadedSkill) => {
    // The name passed on is the title as shown, so a skill without a name is renamed and deleted
    // under its slug.
    const actions = actionsOf({ slug: skill.slug, name: getName(skill), folderPath: skill.path });
    // In the menu, `READ_ONLY_SKILL` is spread last so that its properties win over the actions.
    // For a workspace skill the condition is `false`, which spreads to nothing.
    return {
      icon: <SkillAvatar skill={skill} size="sm" workspaceId={activeWorkspaceId} />,
      title: getName(skill),
      badges: (
        <>
          {skill.source === 'project' && (
            <EntityListBadge colorClass="bg-fill-2">{t('skillsList.projectBadge')}</EntityListBadge>
          )}
          <span className="truncate">{skill.metadata.description}</span>
        </>
      ),
      menu: <SkillMenu {...actions} {...(skill.source !== 'workspace' && READ_ONLY_SKILL)} />,
    };
  };
  return (
    <>
      <EntityPanel
        placeId="skills list"
        searchable
        items={skills}
        getId={getId}
        getLabel={getName}
        getSearchText={getSearchText}
        searchPlaceholder={t('skillsList.searchPlaceholder')}
        mapItem={mapItem}
        selection={skillSelection}
        selectedId={details?.type === 'skill' ? details.skillSlug : undefined}
        onItemClick={open}
        folderKind="skill"
        workspaceId={activeWorkspaceId}
        containerProps={{ 'aria-label': t('sidebar.skills'), 'data-list-role': 'skills' }}
        addSlot={<AddButton {...add} />}
        emptyState={
          <ListPlaceholder
            {...add}
            load={load}
            docKey="skills"
            icon={<GraduationCap />}
            title={t('skillsList.noSkillsConfigured')}
            description={t('skillsList.emptyDescription')}
          />
        }
      />
      {dialog}
    </>
  );
}
