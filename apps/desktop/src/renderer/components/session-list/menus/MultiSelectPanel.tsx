/*
 * Draws the page shown in place of a single item while several are selected: the count, hints for
 * the selection gestures, action buttons and a way to clear. The general panel knows nothing of
 * sessions and takes its extra buttons as children. The session variant fills these in from the
 * selection's summary and its batch actions, and relies on the general panel's default entity
 * type.
 */
import { PopupMenu } from '@velto/ui';
import { Archive, ArchiveRestore, CircleCheck, Send, Tag, X, type LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { isMac } from '../../../lib/platform.ts';
import { LabelMenuItems, StatusMenuItems, useSendToWorkspace } from '../../chat/session-menu/session-menu-items.tsx';
import { Button } from '../../ui/button.tsx';
import { Kbd } from '../../ui/display/kbd.tsx';
import { useSelectionSummary, useSessionBatch } from './use-session-batch.ts';

/**
 * Translation keys by entity type. The props take their type from these keys, so a new kind of
 * entity needs its heading here first.
 */
const HEADINGS = {
  session: 'multiSelect.selected.session',
  source: 'multiSelect.selected.source',
  skill: 'multiSelect.selected.skill',
  automation: 'multiSelect.selected.automation',
};

/**
 * The rest props come after the variant, so a caller, or the popup that uses the button as its
 * trigger, can add handlers or override the look.
 */
function PanelButton({
  icon: Icon,
  label,
  ...button
}: { icon: LucideIcon; label: string } & ComponentProps<typeof Button>) {
  return (
    <Button variant="outline" {...button}>
      <Icon className="size-3.5" />
      {label}
    </Button>
  );
}

function PanelMenu({ icon, label, children }: { icon: LucideIcon; label: string; children: ReactNode }) {
  return (
    <PopupMenu trigger={<PanelButton icon={icon} label={label} />} align="center" minWidth="min-w-[220px]">
      {children}
    </PopupMenu>
  );
}

const GestureHint = ({ sign, text }: { sign: string; text: string }) => (
  <span className="flex items-center gap-1.5">
    <Kbd>{sign}</Kbd>
    {text}
  </span>
);

interface MultiSelectPanelProps {
  count: number;
  entityType?: keyof typeof HEADINGS;
  onClear?: () => void;
  /**
   * Left out, the send button is not drawn; the overlay does so when there is a single workspace.
   */
  onSendToWorkspace?: () => void;
  /** Further buttons. */
  children?: ReactNode;
}

/**
 * The big number is hidden from screen readers because the heading below is given the same total.
 * Children stand before the send button.
 */
export function MultiSelectPanel({
  count,
  entityType = 'session',
  onClear,
  onSendToWorkspace,
  children,
}: MultiSelectPanelProps) {
  const { t } = useTranslation();
  return (
    <div className="flex size-full flex-col items-center justify-center gap-3 p-8 text-center select-none">
      <div
        aria-hidden
        className="bg-accent/12 text-accent-ink tabular grid h-16 min-w-16 place-items-center rounded-full px-3 text-xl font-semibold"
      >
        {count}
      </div>
      <h2 className="text-lg font-semibold">{t(HEADINGS[entityType], { total: count })}</h2>
      <p className="text-muted flex flex-wrap justify-center gap-x-4.5 gap-y-1.5">
        <GestureHint sign={isMac ? '⌘' : 'Ctrl'} text={t('multiSelect.toggleHint')} />
        <GestureHint sign="⇧" text={t('multiSelect.rangeHint')} />
      </p>
      <div className="mt-3 flex flex-wrap justify-center gap-2">
        {children}
        {onSendToWorkspace && (
          <PanelButton icon={Send} label={t('sessionMenu.sendToWorkspace')} onClick={onSendToWorkspace} />
        )}
      </div>
      <Button variant="ghost" onClick={onClear}>
        <X className="size-3.5" />
        {t('multiSelect.clearSelection')}
        <Kbd>Esc</Kbd>
      </Button>
    </div>
  );
}

export function SessionMultiSelectPanel({ onClear }: Pick<MultiSelectPanelProps, 'onClear'>) {
  const { t } = useTranslation();
  const { labels } = useAppShellContext();
  // statusId is undefined when the statuses differ, so the menu then has no active one to mark.
  // labelIds holds the labels that all known sessions carry, not those found on some of them.
  const { ids, statusId, labelIds, areArchived } = useSelectionSummary();
  const batch = useSessionBatch();
  // The hook call inside the props is still unconditional, as this component has no early return.
  // Keep it that way, or the order of hooks would change between renders.
  return (
    <MultiSelectPanel count={ids.length} onClear={onClear} onSendToWorkspace={useSendToWorkspace(ids)}>
      <PanelMenu icon={CircleCheck} label={t('status.change')}>
        <StatusMenuItems activeStateId={statusId} onSelect={batch.setStatus} />
      </PanelMenu>
      {labels.length > 0 && (
        <PanelMenu icon={Tag} label={t('multiSelect.setLabels')}>
          <LabelMenuItems labels={labels} appliedLabelIds={labelIds} onToggle={batch.toggleLabel} />
        </PanelMenu>
      )}
      {areArchived ? (
        <PanelButton icon={ArchiveRestore} label={t('sessionMenu.unarchive')} onClick={batch.unarchive} />
      ) : (
        <PanelButton icon={Archive} label={t('sessionMenu.archive')} onClick={batch.archive} />
      )}
    </MultiSelectPanel>
  );
}
