/*
 * Shows the page of one flow: what it takes and gives, a few facts, its last run, and the means to
 * edit or run it. It loads nothing and keeps no state, as the flow and the actions come in as
 * props. A flow that isn't valid can still be looked at and edited, but it shows a warning in
 * place of the Run button.
 */
import type { FlowParam } from '@velto/shared/flows/spec';
import { breakEndlessWords } from '@velto/shared/utils/endless-words';
import { Pencil, Play, TriangleAlert, Workflow } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { FlowListItem } from '../../atoms/entities/flows.ts';
import { takeFirstClick } from '../../lib/take-first-click.ts';
import { formatStart } from '../entities/flows/run-figures.ts';
import { StatusChip } from '../entities/flows/run-status.tsx';
import { Info_Alert, Info_Badge, Info_Page, Info_Section, Info_Table } from '../info/index.ts';
import { Button } from '../ui/button.tsx';
import { FlowMenu, type FlowMenuActions } from './FlowMenu.tsx';

/**
 * Includes the menu's actions, so the page can hand its props on to FlowMenu as they are.
 */
export interface FlowInfoPageProps extends FlowMenuActions {
  flow: FlowListItem;
  /**
   * Gets the id of the last run when its start time is clicked.
   */
  onOpenRun?: (runId: string) => void;
}

/**
 * Serves parameters and outputs alike, and so asks only for the four fields it shows. An empty
 * list gives a muted word instead of an empty cell.
 */
function Declared({ values }: { values: Pick<FlowParam, 'name' | 'type' | 'required' | 'description'>[] }) {
  const { t } = useTranslation();
  if (values.length === 0) return <span className="text-muted">{t('flows.none')}</span>;
  // The name is the React key and must therefore be unique within one list. breakEndlessWords is
  // called only when there is a description to break.
  return values.map(({ name, type, required, description }) => (
    <p key={name} className="flex flex-wrap items-center gap-x-2 not-last:mb-1.5">
      <code>{name}</code>
      <Info_Badge>{type}</Info_Badge>
      {required && <Info_Badge color="warning">{t('flows.required')}</Info_Badge>}
      <span className="text-muted">{description && breakEndlessWords(description)}</span>
    </p>
  ));
}

/**
 * Shows the status and start of the flow's last run, with the start time as the way to that run.
 * It accepts the full props of the page, which are spread into it, but reads only the flow's
 * lastRun and onOpenRun.
 */
function LastRun({ flow: { lastRun }, onOpenRun }: FlowInfoPageProps) {
  const { t } = useTranslation();
  // A flow that never ran has no lastRun, and the table below reads its status and id without
  // further checks.
  if (!lastRun) return <p className="text-muted px-4 py-3">{t('flows.run.noRunsTitle')}</p>;
  return (
    <Info_Table>
      <Info_Table.Row label={t('flows.labelStatus')}>
        <StatusChip status={lastRun.status} />
      </Info_Table.Row>
      <Info_Table.Row label={t('flows.labelStarted')}>
        <button type="button" className="text-accent-ink hover:underline" onClick={() => onOpenRun?.(lastRun.runId)}>
          {formatStart(lastRun)}
        </button>
      </Info_Table.Row>
    </Info_Table>
  );
}

/**
 * Validity decides about running in two places, as canRun for the menu and as a condition on the
 * Run button, and the two have to agree. The button also needs onRun, and the Edit button needs
 * onEdit; without its callback, neither is drawn.
 */
export function FlowInfoPage(props: FlowInfoPageProps) {
  const { t } = useTranslation();
  // The props also stay whole, because FlowMenu and LastRun get them by spreading: an action added
  // to FlowMenuActions reaches the menu without a change to this page.
  const { flow, onRun, onEdit } = props;
  const avatar = <Workflow className="bg-accent/10 text-accent-ink size-full p-1.5" />;
  // A flow without a description of its own carries its title there, so the tagline is dropped
  // when both are equal and the title isn't shown twice. takeFirstClick is bound to the capture
  // phase and thus sees a click before the handler of the button under it does.
  return (
    <Info_Page>
      <Info_Page.Header title={flow.title} titleMenu={<FlowMenu {...props} canRun={flow.valid} />} />
      <Info_Page.Content>
        <div className="flex flex-wrap items-center gap-2">
          <Info_Page.Hero
            className="min-w-48 flex-1"
            avatar={avatar}
            title={flow.title}
            tagline={flow.description === flow.title ? null : flow.description}
          />
          <div className="flex gap-2" onClickCapture={takeFirstClick}>
            {onEdit && (
              <Button variant="outline" onClick={onEdit}>
                <Pencil />
                {t('common.edit')}
              </Button>
            )}
            {flow.valid && onRun && (
              <Button onClick={onRun}>
                <Play />
                {t('flows.run')}
              </Button>
            )}
          </div>
        </div>
        {!flow.valid && (
          <Info_Alert variant="info" icon={<TriangleAlert />}>
            {t('flows.invalidWarning')}
          </Info_Alert>
        )}
        <Info_Section title={t('flows.sectionSignature')} description={t('flows.sectionSignatureDescription')}>
          <Info_Table>
            <Info_Table.Row label={t('flows.labelParams')}>
              <Declared values={flow.params} />
            </Info_Table.Row>
            <Info_Table.Row label={t('flows.labelOutputs')}>
              <Declared values={flow.outputs} />
            </Info_Table.Row>
          </Info_Table>
        </Info_Section>
        <Info_Section title={t('flows.sectionAbout')}>
          <Info_Table>
            <Info_Table.Row label={t('triggers.field.id')}>
              <code>{flow.slug}</code>
            </Info_Table.Row>
            <Info_Table.Row label={t('flows.labelSteps')} value={flow.stepCount} />
            <Info_Table.Row label={t('flows.labelRevision')} value={flow.revision} />
          </Info_Table>
        </Info_Section>
        <Info_Section title={t('flows.sectionLastRun')}>
          <LastRun {...props} />
        </Info_Section>
      </Info_Page.Content>
    </Info_Page>
  );
}
