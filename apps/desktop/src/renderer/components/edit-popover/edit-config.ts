/*
 * Turns a kind of edit and the place it concerns into the facts for the agent and the texts for
 * the user. A table holds one row for each kind; getEditConfig picks the row, joins its file to
 * the holder's path and puts the guide behind the task. The label and task reach the agent as
 * written here, while the title and example are translated. buildEditPrompt later writes the
 * context into the message.
 */
import { DOC_REFS } from '@velto/shared/docs/refs';
import { i18n } from '@velto/shared/i18n/instance';
import type { Workspace } from '@velto/shared/config/types';
import { placeInWorkspace } from '../../lib/place-in-workspace.ts';

/** What is being edited, as the agent is told. */
export interface EditContext {
  label: string;
  /**
   * May be a folder in which something is to be made, or a file that doesn't exist yet, as with
   * the permissions.
   */
  filePath: string;
  context?: string;
}

interface EditKindRow {
  /**
   * Not translated, as it is written into the prompt. buildEditPrompt also uses it for the badge
   * when it gets no display label.
   */
  label: string;
  /** The translation key of the label. */
  title: string;
  /** Below the path that the caller gives. */
  file: string;
  /**
   * Put straight after DOC_REFS.docsDir, with no separator added here. A row without it sends its
   * task alone.
   */
  guide?: string;
  task: string;
  /** A translation key. */
  example: string;
}

/**
 * The `satisfies` checks the rows and still keeps their literal keys, from which EditKind is made.
 * An empty file means that the caller's path is already that of the file. The same name can lie in
 * different places: config.json is below a source's folder, labels/config.json below the
 * workspace.
 */
const EDIT_KINDS = {
  'add-skill': {
    label: 'New Skill',
    title: 'editPopover.titleNewSkill',
    file: 'skills',
    guide: 'skills.md',
    task: 'Create a skill in a new folder here.',
    example: 'editPopover.exampleAddSkill',
  },
  'skill-metadata': {
    label: 'Skill Metadata',
    title: 'editPopover.titleSkillMetadata',
    file: 'SKILL.md',
    guide: 'skills.md',
    task: 'Change the front matter only.',
    example: 'editPopover.exampleText',
  },
  'skill-instructions': {
    label: 'Skill Instructions',
    title: 'editPopover.titleSkillInstructions',
    file: 'SKILL.md',
    guide: 'skills.md',
    task: 'Change the instructions and keep the front matter.',
    example: 'editPopover.exampleText',
  },
  'edit-labels': {
    label: 'Label Configuration',
    title: 'editPopover.titleLabelConfiguration',
    file: 'labels/config.json',
    guide: 'labels.md',
    task: 'Change the labels. Keep the ids of those that stay: chats refer to them.',
    example: 'editPopover.exampleLabel',
  },
  'edit-auto-rules': {
    label: 'Auto-Label Rules',
    title: 'editPopover.titleAutoLabelRules',
    file: 'labels/config.json',
    guide: 'labels.md',
    task: 'Change the rules that apply labels automatically.',
    example: 'editPopover.exampleRule',
  },
  'edit-statuses': {
    label: 'Status Configuration',
    title: 'editPopover.titleStatusConfiguration',
    file: 'statuses/config.json',
    guide: 'statuses.md',
    task: 'Change the statuses. Keep the ids of those that stay: chats refer to them.',
    example: 'editPopover.exampleStatus',
  },
  'edit-permissions': {
    label: 'Permissions',
    title: 'editPopover.titlePermissions',
    file: '',
    guide: 'permissions.md',
    task: 'Change the rules of the Explore mode in this file, and create it if it is missing. Keep the rules that are there.',
    example: 'settings.permissions.editExample',
  },
  'preferences-notes': {
    label: 'Preferences Notes',
    title: 'editPopover.titlePreferencesNotes',
    file: '',
    task: 'Change the field "notes" only, and keep the file valid JSON.',
    example: 'editPopover.exampleText',
  },
  'add-source': {
    label: 'New Source',
    title: 'editPopover.titleNewSource',
    file: 'sources',
    guide: 'sources.md',
    task: 'Create a source in a new folder here, and test it.',
    example: 'editPopover.exampleAddSource',
  },
  'source-config': {
    label: 'Source Configuration',
    title: 'editPopover.titleSourceConfiguration',
    file: 'config.json',
    guide: 'sources.md',
    task: 'Change the configuration, and test the source.',
    example: 'editPopover.exampleTestSource',
  },
  'source-sign-in': {
    label: 'Source Sign-in',
    title: 'editPopover.titleSourceSignIn',
    file: 'config.json',
    guide: 'sources.md',
    task: 'Ask for the credentials with the secure prompt, and test the source.',
    example: 'sources.signIn',
  },
  'source-permissions': {
    label: 'Source Permissions',
    title: 'editPopover.titleSourcePermissions',
    file: 'permissions.json',
    guide: 'sources.md',
    task: 'Change what may run without asking in Explore mode.',
    example: 'editPopover.exampleSourceRule',
  },
  'source-guide': {
    label: 'Source Guide',
    title: 'editPopover.titleSourceGuide',
    file: 'guide.md',
    guide: 'sources.md',
    task: 'Change the guide.',
    example: 'editPopover.exampleText',
  },
  'automation-config': {
    label: 'Automation Configuration',
    title: 'editPopover.titleAutomationConfiguration',
    file: 'automations.json',
    guide: 'automations.md',
    task: 'Change the automations.',
    example: 'editPopover.exampleAutomation',
  },
} satisfies Record<string, EditKindRow>;

/**
 * Follows the table, so a new row is enough to make a new kind.
 */
export type EditKind = keyof typeof EDIT_KINDS;

/** A path is that of a skill's or source's folder, or of the preferences' file. */
export function getEditConfig(kind: EditKind, holder: Workspace | string) {
  // The annotation is needed: 'preferences-notes' has no guide, and the bare union of rows
  // wouldn't let it be destructured.
  const { label, title, file, guide, task, example }: EditKindRow = EDIT_KINDS[kind];
  const context = guide ? `${task} Read the guide ${DOC_REFS.docsDir}${guide} first.` : task;
  // The filter drops an empty file, so a path such as '/w/a.json' gets no slash at its end. The
  // folder's own name is not looked at: '/w/skills' with 'add-skill' gives '/w/skills/skills'.
  const filePath =
    typeof holder === 'string' ? [holder, file].filter(Boolean).join('/') : placeInWorkspace(holder, file);
  // Translated at the time of the call, so a caller that keeps the result keeps its language too.
  return { context: { label, filePath, context }, displayLabel: i18n.t(title), example: i18n.t(example) };
}
