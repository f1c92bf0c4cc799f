/*
 * Shows one skill of the active workspace: its metadata, a table of permission modes if it has
 * always-allowed entries, and its instructions. The skill is fetched by slug, first without a
 * folder and then in the working directory of the last selected chat, and is looked up again when
 * the workspace's skill list changes. Menu, reveal action and dialog come from the shared resource
 * actions.
 */
import type { LoadedSkill } from '@velto/shared/skills/types';
import { useAtomValue } from 'jotai';
import { Check, Minus, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { sessionMetaAtomFamily } from '../atoms/sessions/sessions.ts';
import { EditButton, EditPopover, getEditConfig } from '../components/edit-popover/EditPopover.tsx';
import { SkillAvatar } from '../components/entities/avatars/SkillAvatar.tsx';
import { READ_ONLY_SKILL, SkillMenu } from '../components/entity-lists/ResourceMenus.tsx';
import { useResourceActions } from '../components/entity-lists/use-resource-actions.tsx';
import { Info_Page, Info_Section, Info_Table } from '../components/info/index.ts';
import { useAppShellContext } from '../context/AppShellContext.tsx';
import { useAnswer } from '../hooks/use-answer.ts';
import { useSkills } from '../hooks/use-workspace-entities.ts';
import { desktopApi } from '../lib/desktop-api.ts';
import { get, KEYS } from '../lib/storage.ts';
import { MarkdownSection } from './MarkdownSection.tsx';

/**
 * Keyed by the values of skill.source; a new kind of source needs an entry here, or Metadata has
 * no text for its origin row.
 */
const ORIGIN_KEYS = {
  project: 'skillInfo.sourceProject',
  global: 'skillInfo.sourceGlobal',
  workspace: 'skillInfo.sourceWorkspace',
};

/**
 * The rows of PermissionModes in the order shown. These are translation keys, not texts, because
 * the language is known only at render time; nameKey is also the React key and so must be unique.
 */
const MODES = [
  { nameKey: 'skillInfo.explore', textKey: 'skillInfo.exploreDesc', icon: <X className="text-destructive" /> },
  { nameKey: 'skillInfo.askToEdit', textKey: 'skillInfo.askToEditDesc', icon: <Check className="text-success" /> },
  { nameKey: 'skillInfo.auto', textKey: 'skillInfo.autoDesc', icon: <Minus className="text-muted" /> },
];

/**
 * Cuts off what stands before the first "/skills/": for "/a/b/skills/foo" the index is 4, and
 * slicing from 5 gives "skills/foo". If the part is absent the index is -1, the slice starts at 0
 * and the whole path is shown.
 */
const formatPath = (path: string): string => path.slice(path.indexOf('/skills/') + 1);

/**
 * Without onReveal the path is still shown, but its button is disabled and loses the link styling,
 * which applies to the enabled state only.
 */
function Metadata({ skill, onReveal }: { skill: LoadedSkill; onReveal?: () => void }) {
  const { t } = useTranslation();
  // The default covers a skill that names no required sources, so the length check and the join
  // below need no test for undefined.
  const { name, description, requiredSources = [] } = skill.metadata;
  const config = getEditConfig('skill-metadata', skill.path);
  // Points at the same file as the popover's own config, so editing by hand and through the
  // popover concern one file.
  const editFile = { label: t('common.editFile'), filePath: config.context.filePath };
  return (
    <Info_Section
      title={t('skillInfo.metadata')}
      actions={<EditPopover trigger={<EditButton />} {...config} secondaryAction={editFile} />}
    >
      <Info_Table>
        <Info_Table.Row label={t('common.slug')} value={skill.slug} />
        <Info_Table.Row label={t('common.name')} value={name} />
        <Info_Table.Row label={t('common.description')} value={description} />
        <Info_Table.Row label={t('files.groupOrigin')} value={t(ORIGIN_KEYS[skill.source])} />
        <Info_Table.Row label={t('common.location')}>
          <button
            type="button"
            disabled={!onReveal}
            className="enabled:text-accent-ink text-left enabled:hover:underline"
            onClick={onReveal}
          >
            {formatPath(skill.path)}
          </button>
        </Info_Table.Row>
        {requiredSources.length > 0 && (
          <Info_Table.Row label={t('skillInfo.requiredSources')} value={requiredSources.join(', ')} />
        )}
      </Info_Table>
    </Info_Section>
  );
}

/**
 * The table is the same for each skill and reads nothing from it; SkillInfoPage decides whether it
 * appears, by whether alwaysAllow has entries.
 */
function PermissionModes() {
  const { t } = useTranslation();
  return (
    <Info_Section title={t('skillInfo.permissionModes')} description={t('skillInfo.permissionModesDesc')}>
      <Info_Table>
        {MODES.map(({ nameKey, textKey, icon }) => (
          <Info_Table.Row key={nameKey} label={t(nameKey)}>
            <span className="flex items-center gap-2 [&>svg]:size-3.5 [&>svg]:shrink-0">
              {icon}
              {t(textKey)}
            </span>
          </Info_Table.Row>
        ))}
      </Info_Table>
    </Info_Section>
  );
}

/** The list shows no project's skills, so a project's namesake must not take the place of the one clicked there. */
async function findSkill(workspaceId: string, skillSlug: string, workingDirectory?: string) {
  // Asks for the skills anew on each call and yields undefined if none has the slug. Without a
  // folder the request is not tied to a project.
  const findIn = async (folder?: string) =>
    (await desktopApi().getSkills(workspaceId, folder)).find(({ slug }) => slug === skillSlug);
  // The second request is made only if the first finds nothing and there is a working directory.
  // With "foo" in both places, the first lookup's "foo" is returned. A failing first request
  // rejects straight away, without trying the folder.
  return (await findIn()) ?? (workingDirectory ? findIn(workingDirectory) : undefined);
}

export function SkillInfoPage({ skillSlug }: { skillSlug: string }) {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  // The last selected chat is remembered per workspace, with an empty id as fallback. If no chat
  // is known for that id, lastChat is undefined and findSkill makes do with the lookup without a
  // folder.
  const lastChat = useAtomValue(sessionMetaAtomFamily(get(KEYS.lastSelectedSessionId, '', activeWorkspaceId)));
  const find = () => findSkill(activeWorkspaceId, skillSlug, lastChat?.workingDirectory);
  // The pushed list only says when to look again: it lacks a project's skills, and may hold a namesake.
  const { value: skill, error, isLoading } = useAnswer(find, useSkills(activeWorkspaceId).skills);
  // The dialog is rendered outside the part that needs a skill, so it can stay on screen even when
  // the lookup has no result.
  const { actionsOf, dialog } = useResourceActions('skill');
  // Uses || and not ??, so an empty name falls back to the slug too, as does a skill that is not
  // there yet.
  const name = skill?.metadata.name || skillSlug;
  // Built on each render, even before the skill is known, and then with an empty folder path. That
  // path is not acted on from here, as the menu and the reveal button are rendered only with a
  // skill.
  const actions = actionsOf({ slug: skillSlug, name, folderPath: skill?.path ?? '' });
  // Only skills of the workspace itself keep the full menu. READ_ONLY_SKILL is spread last so that
  // its props win over the actions of the same name; for a workspace skill the spread value is
  // false, which adds nothing.
  const menu = skill && <SkillMenu {...actions} {...(skill.source !== 'workspace' && READ_ONLY_SKILL)} />;
  // Error and not-found text are held back as long as there is a skill, so a failed later lookup
  // does not replace a page that still has something to show.
  return (
    <Info_Page
      loading={isLoading}
      error={skill ? undefined : error}
      empty={skill ? undefined : t('skillInfo.notFound')}
    >
      <Info_Page.Header title={name} titleMenu={menu} />
      {skill && (
        <Info_Page.Content>
          <Info_Page.Hero
            avatar={<SkillAvatar fluid skill={skill} workspaceId={activeWorkspaceId} />}
            title={name}
            tagline={skill.metadata.description}
          />
          <Metadata skill={skill} onReveal={actions.canShowInFinder ? actions.onShowInFinder : undefined} />
          {Boolean(skill.metadata.alwaysAllow?.length) && <PermissionModes />}
          <MarkdownSection title={t('skillInfo.instructions')} kind="skill-instructions" folderPath={skill.path}>
            {skill.content.trim() || t('skillInfo.noInstructions')}
          </MarkdownSection>
        </Info_Page.Content>
      )}
      {dialog}
    </Info_Page>
  );
}
