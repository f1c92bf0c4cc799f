import { useSetAtom } from 'jotai';
import { useTranslation } from 'react-i18next';
import type { NavigatorType } from '../../../../shared/navigation-state.ts';
import { useActionRegistry } from '../../../actions/registry.tsx';
import {
  automationSelection,
  sessionSelection,
  skillSelection,
  sourceSelection,
} from '../../../atoms/entities/entity-selection.ts';
import { sendResourceAtom } from '../../../atoms/shell.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { MultiSelectPanel, SessionMultiSelectPanel } from './MultiSelectPanel.tsx';

const KINDS = {
  sessions: { type: 'session', selection: sessionSelection },
  sources: { type: 'source', selection: sourceSelection },
  skills: { type: 'skill', selection: skillSelection },
  automations: { type: 'automation', selection: automationSelection },
} as const;

function SelectionOverlay({ type, selection: { useSelection } }: (typeof KINDS)[keyof typeof KINDS]) {
  const { t } = useTranslation();
  const { state, isMultiSelectActive, selectionCount: total } = useSelection();
  const send = useSetAtom(sendResourceAtom);
  const { execute } = useActionRegistry();
  const { workspaces } = useAppShellContext();
  if (!isMultiSelectActive) return null;
  // The list knows what is open, which stays selected.
  const clear = () => execute('navigator.clearSelection');
  const resources = { resourceIds: [...state.selectedIds], resourceLabel: t('multiSelect.items', { total }) };
  return (
    // Part of the list's zone, so that Escape still clears after one of its buttons was used.
    <div data-focus-zone="navigator" className="bg-paper absolute inset-0 z-20">
      {type === 'session' ? (
        <SessionMultiSelectPanel onClear={clear} />
      ) : (
        <MultiSelectPanel
          count={total}
          entityType={type}
          onClear={clear}
          onSendToWorkspace={workspaces.length > 1 ? () => send({ resourceType: type, ...resources }) : undefined}
        />
      )}
    </div>
  );
}

/** Lies over the focused panel's page, which so keeps its scroll position and what it has drawn. */
export function MultiSelectOverlay({ navigator }: { navigator?: NavigatorType }) {
  return navigator && navigator in KINDS ? (
    <SelectionOverlay key={navigator} {...KINDS[navigator as keyof typeof KINDS]} />
  ) : null;
}
