/*
 * Supplies the menu actions for a skill or a source, together with the rename dialog that one of
 * them opens. `KINDS` holds what differs between the two kinds, so the rest of the hook is written
 * once. Renaming goes through state: `onRename` stores the resource, which makes `dialog` appear
 * until it is closed. Deleting goes through `askAndDelete`, which also tidies the selection and
 * leaves the page of what is gone.
 */
import { useStore } from 'jotai';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { withoutDetails } from '../../../shared/navigation-state.ts';
import { buildRouteFromNavigationState, parseRouteToNavigationState } from '../../../shared/route-navigation.ts';
import { skillSelection, sourceSelection } from '../../atoms/entities/entity-selection.ts';
import { focusedPanelRouteAtom } from '../../atoms/panel-stack.ts';
import { sendResourceAtom } from '../../atoms/shell.ts';
import { useAppShellContext, useIsWorkElsewhere } from '../../context/AppShellContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { removeFromSelection } from '../../lib/multi-select.ts';
import { navigate } from '../../lib/navigate.ts';
import { getFileManagerName } from '../../lib/platform.ts';
import { confirmDeletion } from '../ui/confirm.ts';
import { NameDialog } from '../ui/name-dialog.tsx';
import { failWith } from '../ui/show-failure.ts';
import { toast } from '../ui/toaster.tsx';

interface Resource {
  slug: string;
  name: string;
  folderPath: string;
}

/**
 * `rename` and `remove` are names of `desktopApi()` methods. `as const` keeps them literal, so
 * that the lookup by name is type-checked.
 */
const KINDS = {
  source: {
    rename: 'renameSource',
    remove: 'deleteSource',
    selection: sourceSelection,
    failedKey: 'toast.failedToDeleteSource',
  },
  skill: {
    rename: 'renameSkill',
    remove: 'deleteSkill',
    selection: skillSelection,
    failedKey: 'toast.failedToDeleteSkill',
  },
} as const;

/** The properties of `SkillMenu` and `SourceMenu`, for lists and pages alike. The caller draws `dialog`. */
export function useResourceActions(kind: keyof typeof KINDS) {
  const { t } = useTranslation();
  const store = useStore();
  const { activeWorkspaceId, workspaces, onOpenUrl } = useAppShellContext();
  const isRemote = useIsWorkElsewhere();
  // The resource whose dialog is open, or undefined while there is none.
  const [renamed, setRenamed] = useState<Resource>();
  const { rename, remove, selection, failedKey } = KINDS[kind];

  // The order matters: the toast, the selection and the navigation come after the awaited
  // deletion, so if it fails they are all left as they were.
  const askAndDelete = async ({ slug, name }: Resource) => {
    if (!(await confirmDeletion(name))) return;
    await desktopApi()[remove](activeWorkspaceId, slug);
    toast.success(t('toast.deletedEntity', { name }));
    // Otherwise the deleted slug would still count as selected.
    store.set(selection.stateAtom, (state) => removeFromSelection(state, [slug]));
    // Read from the store at this point and not during rendering, because the user may have gone
    // to another page while the question or the deletion was pending.
    const route = store.get(focusedPanelRouteAtom);
    const shown = route?.endsWith(`/${kind}/${slug}`) && parseRouteToNavigationState(route);
    if (shown) navigate(buildRouteFromNavigationState(withoutDetails(shown)));
  };
  const actionsOf = (resource: Resource) => {
    const { slug, name, folderPath } = resource;
    const send = () => store.set(sendResourceAtom, { resourceType: kind, resourceIds: [slug], resourceLabel: name });
    const revealFailed = failWith(t('toast.failedToReveal', { fileManager: getFileManagerName(t) }));
    return {
      onRename: () => setRenamed(resource),
      onOpenInNewWindow: () => onOpenUrl(`velto://${kind}s/${kind}/${encodeURIComponent(slug)}?window=focused`),
      canShowInFinder: !isRemote,
      onShowInFinder: () => void desktopApi().showInFolder(folderPath).catch(revealFailed),
      onSendToWorkspace: workspaces.length > 1 ? send : undefined,
      // One handler covers the whole chain, from the question to the navigation.
      onDelete: () => void askAndDelete(resource).catch(failWith(t(failedKey))),
    };
  };
  const dialog = renamed && (
    <NameDialog
      title={t('common.rename')}
      initialValue={renamed.name}
      failureTitle={t('toast.failedToRename')}
      onSave={(name) => desktopApi()[rename](activeWorkspaceId, renamed.slug, name)}
      onClose={() => setRenamed(undefined)}
    />
  );
  return { actionsOf, dialog };
}
