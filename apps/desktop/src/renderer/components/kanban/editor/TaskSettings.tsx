/*
 * Lets the user set what a task runs with: project, model, permission mode, sources, skills,
 * folder and repair attempts. The values come from the form passed in, and each control answers
 * with a small patch through onChange, so nothing is stored here. Where the form has no value of
 * its own, some controls show a fallback, such as the default model or the usual folder, without
 * writing it to the form. The choices on offer come from the workspace atoms and the model and
 * chat hooks.
 */
import { DEFAULT_REPAIR_ATTEMPTS, MAX_REPAIR_ATTEMPTS_CAP, PERMISSION_MODES } from '@velto/shared/tasks/spec';
import { cn } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { Folder, GraduationCap, Plug } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { projectsAtom, skillsAtom, sourcesAtom } from '../../../atoms/entities/workspace-entities.ts';
import { useModelChoices } from '../../../hooks/use-model-choices.ts';
import { useNewChatOptions } from '../../../hooks/use-new-chat-options.ts';
import { toggled } from '../../../lib/toggled.ts';
import {
  MODE_KEYS,
  ModeIcon,
  SkillSelectorPopover,
  SourceSelectorPopover,
  WorkingDirectorySelector,
} from '../../chat-input/index.ts';
import { SkillAvatar } from '../../entities/avatars/SkillAvatar.tsx';
import { SourceAvatar } from '../../entities/avatars/SourceAvatar.tsx';
import { AvatarGroup } from '../../ui/display/avatar.tsx';
import { KeptSettings } from '../../ui/display/kept-settings.tsx';
import { Input } from '../../ui/input.tsx';
import { ModelSelect } from '../../ui/pickers/model-select.tsx';
import { SelectButton } from '../../ui/pickers/select-button.tsx';
import { Select } from '../../ui/select.tsx';
import type { SpecForm } from './task-spec-form.ts';

interface TaskSettingsProps {
  workspaceId: string;
  form: SpecForm;
  /**
   * Takes just the changed fields. TaskDefinition passes the patch to draft.edit, which merges it
   * into the latest form and marks the draft as changed.
   */
  onChange: (patch: Partial<SpecForm>) => void;
}

/**
 * One size for the controls, so that they line up in a column. ModelSelect gets the same 216 as a
 * number of its own, so the two must change together.
 */
const CONTROL = 'h-[30px] w-[216px] shrink-0';

/**
 * The visible text is a plain span tied to no control, so the group carries the label for screen
 * readers.
 */
const FieldRow = ({ label, children }: { label: string; children: ReactNode }) => (
  <div role="group" aria-label={label} className="flex items-center justify-between gap-3">
    <span className="text-muted">{label}</span>
    {children}
  </div>
);

/**
 * Fills a picker's button with the avatars of the chosen entries, the first name and a count of
 * the others.
 */
function Chosen({
  slugs,
  known,
  icon,
}: {
  /**
   * May hold slugs that known lacks, as a task can name a source or skill that is not in the
   * loaded list.
   */
  slugs: string[];
  /**
   * AvatarGroup receives the avatars as a bare list, so each must bring its own key.
   */
  known: { slug: string; name: string; avatar: ReactNode }[];
  icon: ReactNode;
}) {
  const { t } = useTranslation();
  // Keeps the order of slugs and drops those without a known entry, since flatMap flattens the
  // empty array away.
  const chosen = slugs.flatMap((slug) => known.find((item) => item.slug === slug) ?? []);
  // Prefers the first known name, then the raw slug, then the text for no selection. The count
  // uses all slugs: for a and b with only b known, the button reads b's name and +1; for three
  // unknown ones, the first slug and +2 next to the icon.
  const name = chosen[0]?.name ?? slugs[0] ?? t('tasks.noneSelected');
  return (
    <>
      {chosen.length > 0 ? <AvatarGroup>{chosen.map(({ avatar }) => avatar)}</AvatarGroup> : icon}
      <span className={cn('truncate', slugs.length === 0 && 'text-faint')}>
        {slugs.length > 1 ? `${name} +${slugs.length - 1}` : name}
      </span>
    </>
  );
}

function Resources({ workspaceId, form: { sourceSlugs, skillSlugs, cwd }, onChange }: TaskSettingsProps) {
  const { t } = useTranslation();
  const sources = useAtomValue(sourcesAtom);
  const skills = useAtomValue(skillsAtom);
  // Shown while cwd is empty but not stored. The form keeps its empty cwd until a folder is
  // picked, and generatePlan then leaves the folder out of its request.
  const { usualFolder } = useNewChatOptions(workspaceId);
  // The spread supplies the slug and name that Chosen looks up; skills keep their name under
  // metadata and are mapped by hand below.
  const knownSources = sources.map((source) => ({
    ...source.config,
    avatar: <SourceAvatar key={source.config.slug} source={source} size="sm" />,
  }));
  const knownSkills = skills.map((skill) => ({
    slug: skill.slug,
    name: skill.metadata.name,
    avatar: <SkillAvatar key={skill.slug} skill={skill} size="sm" workspaceId={workspaceId} />,
  }));
  return (
    <>
      <FieldRow label={t('sidebar.sources')}>
        <SourceSelectorPopover
          sources={sources}
          selectedSlugs={sourceSlugs}
          onToggleSlug={(slug) => onChange({ sourceSlugs: toggled(sourceSlugs, slug) })}
        >
          <SelectButton aria-label={t('sidebar.sources')} className={CONTROL}>
            <Chosen slugs={sourceSlugs} known={knownSources} icon={<Plug />} />
          </SelectButton>
        </SourceSelectorPopover>
      </FieldRow>
      <FieldRow label={t('sidebar.skills')}>
        <SkillSelectorPopover
          skills={skills}
          workspaceId={workspaceId}
          selectedSlugs={skillSlugs}
          onToggleSlug={(slug) => onChange({ skillSlugs: toggled(skillSlugs, slug) })}
        >
          <SelectButton aria-label={t('sidebar.skills')} className={CONTROL}>
            <Chosen slugs={skillSlugs} known={knownSkills} icon={<GraduationCap />} />
          </SelectButton>
        </SkillSelectorPopover>
      </FieldRow>
      <FieldRow label={t('chat.workingDirectory')}>
        <WorkingDirectorySelector
          side="bottom"
          align="start"
          workspaceId={workspaceId}
          workingDirectory={cwd || usualFolder}
          onWorkingDirectoryChange={(path) => onChange({ cwd: path })}
          renderTrigger={({ folderName }) => (
            <SelectButton className={CONTROL} title={t('tasks.workingDirectoryHint')}>
              <Folder />
              <span className="truncate">{folderName ?? t('chat.workInFolder')}</span>
            </SelectButton>
          )}
        />
      </FieldRow>
    </>
  );
}

export function TaskSettings(props: TaskSettingsProps) {
  const { form, onChange } = props;
  const { t } = useTranslation();
  const { groups, defaultModel } = useModelChoices();
  const projects = useAtomValue(projectsAtom).map(({ config }) => ({ value: config.id, label: config.name }));
  // Names and icons come from the chat input, so a mode looks the same in both places.
  const modes = PERMISSION_MODES.map((mode) => ({
    value: mode,
    label: t(MODE_KEYS[mode].name),
    icon: <ModeIcon mode={mode} />,
  }));
  // A chosen project wins over the bound one, and an empty value selects the entry for none. Model
  // and connection are patched together, so a new model never stays paired with the old
  // connection. Repair attempts are kept as the typed text, and an empty field shows the default
  // as its placeholder. The runner is blanked in a copy, which leaves form.extra as it was.
  return (
    <div className="flex flex-col gap-2">
      <FieldRow label={t('tasks.project')}>
        <Select
          aria-label={t('tasks.project')}
          className={CONTROL}
          items={[{ value: '', label: t('tasks.noneSelected') }, ...projects]}
          value={form.projectId || (form.boundProjectId ?? '')}
          onValueChange={(projectId) => onChange({ projectId })}
        />
      </FieldRow>
      <FieldRow label={t('tasks.model')}>
        <ModelSelect
          width={216}
          groups={groups}
          value={form.orchModel || defaultModel}
          connectionSlug={form.orchConnection}
          onChange={(orchModel, orchConnection) => onChange({ orchModel, orchConnection })}
        />
      </FieldRow>
      <FieldRow label={t('tasks.permissionMode')}>
        <Select
          aria-label={t('tasks.permissionMode')}
          className={CONTROL}
          items={modes}
          value={form.permissionMode}
          placeholder={t('common.select')}
          onValueChange={(permissionMode) => onChange({ permissionMode })}
        />
      </FieldRow>
      <Resources {...props} />
      <FieldRow label={t('tasks.repairAttempts')}>
        <Input
          type="number"
          min={0}
          max={MAX_REPAIR_ATTEMPTS_CAP}
          aria-label={t('tasks.repairAttempts')}
          placeholder={String(DEFAULT_REPAIR_ATTEMPTS)}
          className={CONTROL}
          value={form.maxRepairs}
          onChange={({ target }) => onChange({ maxRepairs: target.value })}
        />
      </FieldRow>
      <KeptSettings settings={{ ...form.extra, runner: undefined }} />
    </div>
  );
}
