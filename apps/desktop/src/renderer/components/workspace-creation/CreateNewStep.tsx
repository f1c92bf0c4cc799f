/*
 * Asks for a name and a place and creates a workspace in a folder derived from that name. While
 * the user types, a delayed check warns of a name that is taken; submitting runs the check again
 * with the chosen place and creates only if the folder is free. Both write to the same taken
 * state, which shows the error and disables the button.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { showFailure } from '../ui/show-failure.ts';
import { findFolderForName } from './folder-names.ts';
import {
  AddWorkspaceContainer,
  AddWorkspacePrimaryButton,
  BrowseButton,
  NameField,
  RadioOption,
} from './primitives.tsx';
import { useFolderPicker } from './use-folder-picker.tsx';
import type { StepProps } from './ChoiceStep.tsx';

/**
 * Counts from the last change of the name, so a word typed quickly causes one check instead of one
 * per letter.
 */
const CHECK_DELAY_MS = 300;

export function CreateNewStep({ isCreating, onBack, onCreate }: StepProps) {
  const { t } = useTranslation();
  const [text, setText] = useState('');
  const [isCustom, setCustom] = useState(false);
  const [parent, setParent] = useState<string>();
  // Keeps the name along with the slug, because an answer may arrive after the text has moved on.
  const [taken, setTaken] = useState<{ name: string; slug: string }>();
  const { pick, browser } = useFolderPicker(setParent);
  const name = text.trim();
  // A finding counts only for the name it was made for. After 'Notes' is found taken, typing
  // 'Notes 2' removes the error at once without a reset, and going back to 'Notes' brings it back.
  const takenSlug = taken?.name === name ? taken.slug : undefined;
  useEffect(() => {
    if (!name) return undefined;
    // Only a taken name is stored. A failed check is ignored here, as submitting asks again and
    // shows its failure.
    const check = () => findFolderForName(name).then(({ exists, slug }) => exists && setTaken({ name, slug }));
    const timer = setTimeout(() => void check().catch(() => undefined), CHECK_DELAY_MS);
    return () => clearTimeout(timer);
  }, [name]);
  // Checks for itself, so that Enter right after the last letter neither waits nor is lost.
  const create = async () => {
    // A folder picked earlier is kept in parent when the user returns to the default place, so it
    // is passed only while the custom place is selected.
    const { exists, slug, path } = await findFolderForName(name, isCustom ? parent : undefined);
    // For the parent '/data' and the slug 'notes' the workspace goes to '/data/notes'; in the
    // default place the returned path is used as it is.
    if (exists) setTaken({ name, slug });
    else await onCreate(isCustom ? `${parent}/${slug}` : path, name);
  };
  return (
    <>
      <AddWorkspaceContainer
        title={t('workspace.createWorkspace')}
        description={t('workspace.createWorkspaceDesc')}
        isBusy={isCreating}
        onBack={onBack}
        onSubmit={() => void create().catch(showFailure)}
      >
        <NameField value={text} onChange={setText} error={takenSlug && t('workspace.exists', { slug: takenSlug })} />
        <div role="radiogroup" aria-label={t('workspace.locationLabel')} className="flex flex-col gap-1.5">
          <span className="font-medium">{t('workspace.locationLabel')}</span>
          <RadioOption
            name="location"
            checked={!isCustom}
            onChange={() => setCustom(false)}
            title={t('workspace.defaultLocation')}
            subtitle={t('workspace.underDefaultFolder')}
          />
          <RadioOption
            name="location"
            checked={isCustom}
            onChange={() => setCustom(true)}
            title={t('workspace.chooseLocation')}
            subtitle={parent ?? t('workspace.noFolderSelected')}
            action={isCustom && <BrowseButton onClick={pick} />}
          />
        </div>
        <AddWorkspacePrimaryButton
          disabled={!name || takenSlug !== undefined || (isCustom && !parent)}
          loading={isCreating}
          loadingText={t('workspace.creating')}
        >
          {t('common.create')}
        </AddWorkspacePrimaryButton>
      </AddWorkspaceContainer>
      {browser}
    </>
  );
}
