/*
 * Edits a project's settings, each change being sent as a patch of one property. Text fields save
 * through useSavedField and skip texts that are unchanged; the colour and a picked folder are sent
 * as soon as they are chosen. After each successful patch the project list is refreshed, which
 * brings the new values back in as props.
 */
import type { LoadedProject, ProjectPatch } from '@velto/shared/projects/types';
import { IconButton } from '@velto/ui';
import { FolderOpen } from 'lucide-react';
import { useId, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Info_Section } from '../../components/info/index.ts';
import { useSavedField } from '../../components/info/use-saved-field.ts';
import { ServerDirectoryBrowser } from '../../components/server-directory/ServerDirectoryBrowser.tsx';
import { Input, Label } from '../../components/ui/input.tsx';
import { InlineColorPickerRow } from '../../components/ui/pickers/inline-color-picker-row.tsx';
import { showFailure } from '../../components/ui/show-failure.ts';
import { Textarea } from '../../components/ui/textarea.tsx';
import { useDirectoryPicker } from '../../hooks/desktop/use-directory-picker.ts';
import { useProjects } from '../../hooks/use-workspace-entities.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { PROJECT_COLOR_PALETTE } from '../../lib/theme/project-colors.ts';

/**
 * Shared with ProjectAssets, so both tabs get the same full record.
 */
export interface ProjectTabProps {
  workspaceId: string;
  project: LoadedProject;
}

interface FieldProps {
  label: string;
  hint?: string;
  multiline?: boolean;
  /**
   * May be undefined for a property that was never set; Field then treats it as an empty text.
   */
  saved?: string;
  /** Is given null for an empty text. */
  onSave: (text: string | null) => Promise<unknown>;
  /**
   * Placed beside the input, such as the button that picks a folder.
   */
  children?: ReactNode;
}

/**
 * One labelled text setting. It knows nothing of projects: what to do with a changed text is left
 * to onSave.
 */
function Field({ label, hint, multiline, saved = '', onSave, children }: FieldProps) {
  // Ties the label to its input, with an id that differs for each field on the page.
  const id = useId();
  // Compares and saves the trimmed text. With "Docs" saved, " Docs " equals it and nothing is
  // sent, while three spaces become an empty text and onSave gets null. If nothing was saved
  // before, those spaces equal the empty default and are ignored.
  const field = useSavedField(saved, async (text) => text.trim() !== saved && onSave(text.trim() || null));
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      <div className="flex items-center gap-1.5">
        {multiline ? <Textarea id={id} {...field} className="min-h-28" /> : <Input id={id} {...field} />}
        {children}
      </div>
      {hint && <p className="text-faint text-sm">{hint}</p>}
    </div>
  );
}

/** Each field is sent alone, so what an agent or another window has changed meanwhile stays. */
export function ProjectSettings({ workspaceId, project: { config } }: ProjectTabProps) {
  const { t } = useTranslation();
  const { refresh } = useProjects(workspaceId);
  // The refresh runs only after the server has accepted the patch. The promise is returned so that
  // the caller learns of a failure in either step.
  const update = (patch: ProjectPatch) => desktopApi().updateProject(workspaceId, config.slug, patch).then(refresh);
  // For controls without a text to keep: a failure is shown and the promise ends here. The text
  // fields call update instead, so that useSavedField gets the outcome.
  const choose = (patch: ProjectPatch) => void update(patch).catch(showFailure);
  // A picked folder is saved directly, without passing through the text field beside the button.
  const picker = useDirectoryPicker((workingDirectory) => choose({ workingDirectory }));
  // The fields differ on an empty text. For the name, null stops at the && and no patch is sent,
  // so a project cannot lose its name here. Description, details and working directory pass null
  // on in the patch, as does clearing the colour.
  return (
    <Info_Section title={t('sidebar.settings')} description={t('projectInfo.settingsHint')}>
      <div className="flex flex-col gap-4 p-4">
        <Field label={t('common.name')} saved={config.name} onSave={async (name) => name && update({ name })} />
        <Field
          label={t('common.description')}
          saved={config.description}
          onSave={(description) => update({ description })}
        />
        <Field
          multiline
          label={t('common.details')}
          hint={t('projectInfo.detailsHint')}
          saved={config.details}
          onSave={(details) => update({ details })}
        />
        <Field
          label={t('projectInfo.workingDirectory')}
          saved={config.workingDirectory}
          onSave={(workingDirectory) => update({ workingDirectory })}
        >
          <IconButton icon={<FolderOpen />} label={t('common.select')} onClick={() => void picker.pickDirectory()} />
        </Field>
        <fieldset>
          <legend className="mb-1.5 font-medium">{t('common.color')}</legend>
          <InlineColorPickerRow
            presets={PROJECT_COLOR_PALETTE}
            value={config.colorTheme ?? ''}
            clearLabel={t('common.clear')}
            onChange={(colorTheme) => choose({ colorTheme })}
            onClear={() => choose({ colorTheme: null })}
          />
        </fieldset>
      </div>
      <ServerDirectoryBrowser
        open={picker.showServerBrowser}
        mode={picker.serverBrowserMode}
        onSelect={picker.confirmServerBrowser}
        onCancel={picker.cancelServerBrowser}
      />
    </Info_Section>
  );
}
