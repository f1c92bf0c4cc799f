/*
 * Holds the menu items that sort sessions by status, labels, project and folder, and the one that
 * sends them to another workspace. They serve one session as well as a selection, so they take
 * current values and setters from the caller and never touch a session themselves. The available
 * statuses, labels, projects and folders come from hooks and the shell context. Labels form a
 * tree, which is drawn by a component that calls itself for each level.
 */
import { flattenLabels, type LabelConfig } from '@velto/shared/labels/tree';
import { MenuChoices, LongList, StyledDropdownMenuCheckboxItem, StyledDropdownMenuSeparator } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { CircleDot, Folder, FolderKanban, Send, Tag } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { sendToWorkspaceAtom } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { LabelIcon } from '../../entities/labels/LabelIcon.tsx';
import { PlaceItems, Submenu } from '../../entities/menu-parts.tsx';
import { getState, StatusMark, useSessionStatuses, useStatusLabel } from '../../entities/statuses/session-status.tsx';
import { MenuEntry } from '../../ui/menu-entry.tsx';
import { useSessionPlaces } from './use-session-places.ts';

export function StatusMenuItems({
  activeStateId,
  onSelect,
}: {
  /**
   * When absent, as for sessions of differing status, no choice is given as the current one.
   */
  activeStateId?: string;
  onSelect: (id: string) => void;
}) {
  const labelOf = useStatusLabel();
  return (
    <MenuChoices
      value={activeStateId}
      choices={useSessionStatuses().map((status) => ({
        value: status.id,
        label: labelOf(status),
        icon: <StatusMark status={status} />,
      }))}
      onChange={onSelect}
    />
  );
}

interface LabelMenuItemsProps {
  /**
   * One level of the tree, whose deeper levels hang on each label's children.
   */
  labels: LabelConfig[];
  /**
   * Holds ids from all levels, so the same set is passed down unchanged.
   */
  appliedLabelIds: ReadonlySet<string>;
  onToggle: (labelId: string) => void;
}

/** The menu stays open, so that several labels can be set in one visit. */
export function LabelMenuItems({ labels, appliedLabelIds, onToggle }: LabelMenuItemsProps) {
  const draw = (label: LabelConfig) => {
    // A label without children may lack the list altogether, so it defaults to an empty one.
    const { id, name, children = [] } = label;
    const icon = <LabelIcon label={label} size="lg" hasChildren={children.length > 0} />;
    const toggle = (
      <StyledDropdownMenuCheckboxItem key={id} checked={appliedLabelIds.has(id)} onCheckedChange={() => onToggle(id)}>
        <span className="flex items-center gap-2">
          {icon}
          <span className="truncate">{name}</span>
        </span>
      </StyledDropdownMenuCheckboxItem>
    );
    // A leaf is just its checkbox. A label with children becomes a submenu, whose own row only
    // opens it, so the label's checkbox is repeated as the first item inside.
    if (children.length === 0) return toggle;
    // Counts the label itself and everything below it: with the parent and one of its two children
    // applied, the row shows 2. Applied labels are thus noticed without opening the submenu.
    const appliedCount = flattenLabels([label]).filter((member) => appliedLabelIds.has(member.id)).length;
    return (
      <Submenu key={id} icon={icon} label={name} accessory={appliedCount}>
        {toggle}
        <StyledDropdownMenuSeparator />
        <LabelMenuItems labels={children} appliedLabelIds={appliedLabelIds} onToggle={onToggle} />
      </Submenu>
    );
  };
  return (
    <LongList isGapless rowHeight={28} className="w-72 max-md:w-full">
      {labels.map(draw)}
    </LongList>
  );
}

interface OrganiseItemsProps {
  /** Each is absent when the sessions differ in it. */
  statusId?: string;
  /**
   * Null says that all the sessions are in no folder, which is a choice of its own. Undefined says
   * that they differ.
   */
  folderId?: string | null;
  projectId?: string | null;
  labelIds: ReadonlySet<string>;
  setStatus: (id: string) => void;
  toggleLabel: (id: string) => void;
  /**
   * Null is the choice of no folder.
   */
  setFolder: (id: string | null) => void;
  setProject: (id: string | null) => void;
}

/** Status, labels, project and folder, of one session or of many. */
export function OrganiseItems(props: OrganiseItemsProps) {
  const { t } = useTranslation();
  const { labels } = useAppShellContext();
  const { projects, folders } = useSessionPlaces();
  // Without a common status nothing may be found, and the submenu then shows a neutral circle
  // instead of a status mark.
  const status = getState(props.statusId ?? '', useSessionStatuses());
  // Labels, projects and folders appear only if there is at least one to choose, so no submenu
  // opens empty.
  return (
    <>
      <Submenu icon={status ? <StatusMark status={status} /> : <CircleDot />} label={t('sessionMenu.status')}>
        <StatusMenuItems activeStateId={props.statusId} onSelect={props.setStatus} />
      </Submenu>
      {labels.length > 0 && (
        <Submenu icon={<Tag />} label={t('sidebar.labels')} accessory={props.labelIds.size}>
          <LabelMenuItems labels={labels} appliedLabelIds={props.labelIds} onToggle={props.toggleLabel} />
        </Submenu>
      )}
      {projects.length > 0 && (
        <Submenu icon={<FolderKanban />} label={t('sessionMenu.projects')}>
          <PlaceItems
            places={projects}
            noneLabel={t('sessionMenu.noProject')}
            current={props.projectId}
            onChoose={props.setProject}
          />
        </Submenu>
      )}
      {folders.length > 0 && (
        <Submenu icon={<Folder />} label={t('sessionMenu.folders')}>
          <PlaceItems
            places={folders}
            noneLabel={t('sessionMenu.noFolder')}
            current={props.folderId}
            onChoose={props.setFolder}
          />
        </Submenu>
      )}
    </>
  );
}

/** Absent while the window knows no other workspace on a remote server. */
export function useSendToWorkspace(sessionIds: string[]): (() => void) | undefined {
  const { workspaces, activeWorkspaceId } = useAppShellContext();
  const send = useSetAtom(sendToWorkspaceAtom);
  // The active workspace doesn't count, and neither does one without a remote server.
  const hasTarget = workspaces.some(({ id, remoteServer }) => remoteServer && id !== activeWorkspaceId);
  // Returns the action itself or nothing, so a caller learns from one value whether to offer it.
  // Calling it only puts the ids into an atom, from which the sending is taken up elsewhere.
  return hasTarget ? () => send(sessionIds) : undefined;
}

export function SendToWorkspaceItem({ sessionIds }: { sessionIds: string[] }) {
  const { t } = useTranslation();
  const send = useSendToWorkspace(sessionIds);
  // React draws nothing for undefined, so the item disappears when there is no target.
  return send && <MenuEntry icon={Send} label={t('sessionMenu.sendToWorkspace')} onClick={send} />;
}
