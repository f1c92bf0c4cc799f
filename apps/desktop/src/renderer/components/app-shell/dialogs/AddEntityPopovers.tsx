/*
 * Mounts one popover for each kind of thing that can be added to a workspace: a source, a skill or
 * an automation. Other parts of the interface open one by setting addEntityAtom, and the request
 * reaches only the popover of its own kind. Each popover can also lead to the catalog of its kind
 * instead.
 */
import { useAtomValue } from 'jotai';
import { useTranslation } from 'react-i18next';
import { routes } from '../../../../shared/routes.ts';
import { addEntityAtom } from '../../../atoms/overlays.ts';
import { useActiveWorkspace } from '../../../context/AppShellContext.tsx';
import { navigate } from '../../../lib/navigate.ts';
import { EditPopover, getEditConfig } from '../../edit-popover/EditPopover.tsx';

/**
 * Ties the kind in a request to its edit configuration, its label and its catalog route.
 */
const KINDS = [
  { kind: 'source', edit: 'add-source', labelKey: 'sidebarMenu.addSource', catalog: routes.view.sourcesCatalog },
  { kind: 'skill', edit: 'add-skill', labelKey: 'sidebarMenu.addSkill', catalog: routes.view.skillsCatalog },
  {
    kind: 'automation',
    edit: 'automation-config',
    labelKey: 'sidebarMenu.addAutomation',
    catalog: routes.view.automationsCatalog,
  },
] as const;

/** Buttons, menus and links all lead here, so it hangs on a spot below the top bar. */
const ANCHOR = <button type="button" aria-hidden tabIndex={-1} className="fixed top-24 left-1/2 size-0 outline-none" />;

/** The popovers stay mounted once asked for: an agent goes on working when its popover is closed. */
export function AddEntityPopovers() {
  const { t } = useTranslation();
  const request = useAtomValue(addEntityAtom);
  const workspace = useActiveWorkspace();
  if (!workspace) return null;
  return KINDS.map(({ kind, edit, labelKey, catalog }) => {
    const { context, example } = getEditConfig(edit, workspace);
    // For a request of kind skill, the source and automation popovers get undefined.
    const own = request?.kind === kind ? request : undefined;
    // A request that names a source type adds it to the context's label. The visible label stays
    // the same.
    const label = own?.sourceType ? `${context.label} of the type "${own.sourceType}"` : context.label;
    return (
      <EditPopover
        key={kind}
        context={{ ...context, label }}
        example={example}
        displayLabel={t(labelKey)}
        trigger={ANCHOR}
        side="bottom"
        align="center"
        openRequest={own}
        onSelectFromCatalog={() => navigate(catalog())}
      />
    );
  });
}
