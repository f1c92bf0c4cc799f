/*
 * Draws the detail page of one automation from its list record and the run and test data its
 * parent passes in. The record is spread into two local sections, one for the trigger and one for
 * the settings, while the actions, the run history and a masked JSON dump are laid out by the page
 * itself. The page holds no copy of the automation: tests, replays and menu actions go back
 * through callbacks. The one thing kept here is the config editor, which the menu and the edit
 * popover both open and whose dialog is mounted at the end of the page.
 */
import { escapeHidden } from '@velto/ui';
import { Pause, Play, TriangleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useActiveWorkspace, useIsWorkElsewhere } from '../../../context/AppShellContext.tsx';
import { describeCron, describeNextRuns } from '../../../lib/automations/cron.ts';
import type { AutomationListItem, ExecutionEntry, TestResult } from '../../../lib/automations/types.ts';
import { MODE_KEYS } from '../../chat-input/index.ts';
import { getEditConfig } from '../../edit-popover/edit-config.ts';
import { EditButton, EditPopover } from '../../edit-popover/EditPopover.tsx';
import { Info_Alert, Info_Page, Info_Section, Info_Table } from '../../info/index.ts';
import { Button } from '../../ui/button.tsx';
import { AutomationMenu, type AutomationMenuActions } from '../AutomationMenu.tsx';
import { AutomationAvatar, PhaseBadge } from '../marks.tsx';
import { deriveAutomationSummary, flattenConditions, getEventDisplayName, isClaudeOnlyEvent } from '../model/events.ts';
import { useConfigEditor } from '../use-config-editor.tsx';
import { AutomationActionRow } from './AutomationActionRow.tsx';
import { AutomationEventTimeline, type AutomationEventTimelineProps } from './AutomationEventTimeline.tsx';
import { AutomationTestPanel } from './AutomationTestPanel.tsx';

/** In some languages a label is one long word, which a narrower column would break. */
const LABEL_WIDTH = 136;

export interface AutomationInfoPageProps extends AutomationMenuActions, Pick<AutomationEventTimelineProps, 'onReplay'> {
  automation: AutomationListItem;
  /**
   * May be left out; the page then gives the timeline an empty list.
   */
  executions?: ExecutionEntry[];
  /**
   * A non-empty text takes the place of the timeline, so entries passed along with it are not
   * shown.
   */
  historyError?: string;
  /**
   * While its state is 'running' the test button is disabled, which keeps a second test from being
   * started here. Without a result there is no test panel.
   */
  testResult?: TestResult;
}

/**
 * Takes the whole record as props and leaves out rows that have nothing to say. The schedule, time
 * zone and next runs depend on cron, so an automation started by some other event shows just its
 * event, plus a pattern and conditions if it has them. The run texts double as React keys, so they
 * have to differ from one another.
 */
function When({ event, matcher, cron, timezone, conditions }: AutomationListItem) {
  const { t } = useTranslation();
  // The condition tree becomes a flat list in which depth keeps the nesting: a line at depth 2 is
  // indented by 2 * 16 = 32 pixels.
  const lines = flattenConditions(conditions);
  // Names whose clock applies when the schedule has no time zone of its own. An empty timezone
  // string counts as none, because the row falls back with ||.
  const defaultZone = useIsWorkElsewhere() ? 'automations.serverZone' : 'automations.systemDefault';
  return (
    <Info_Table labelWidth={LABEL_WIDTH}>
      <Info_Table.Row label={t('automations.phase.event')}>
        <span className="flex flex-wrap items-center gap-2">
          {getEventDisplayName(event)}
          <PhaseBadge event={event} />
        </span>
      </Info_Table.Row>
      {matcher && (
        <Info_Table.Row label={t('automations.labelPattern')}>
          <code>{matcher}</code>
        </Info_Table.Row>
      )}
      {cron && (
        <Info_Table.Row label={t('automations.flowAutomationTrigger.schedule')}>
          {describeCron(cron)} <code className="text-muted ml-2">{cron}</code>
        </Info_Table.Row>
      )}
      {cron && <Info_Table.Row label={t('automations.labelTimezone')} value={timezone || t(defaultZone)} />}
      {cron && (
        <Info_Table.Row label={t('cron.nextRuns')}>
          {describeNextRuns(cron, timezone).map((run) => (
            <p key={run}>{run}</p>
          ))}
        </Info_Table.Row>
      )}
      {lines.length > 0 && (
        <Info_Table.Row label={t('automations.labelConditions')}>
          {lines.map(({ depth, text }, index) => (
            <p key={index} style={{ paddingLeft: depth * 16 }}>
              {text}
            </p>
          ))}
        </Info_Table.Row>
      )}
    </Info_Table>
  );
}

/**
 * The page mounts this if at least one action is a prompt. A record without a permission mode is
 * shown as 'safe', and an empty label list gives no row.
 */
function Settings({ permissionMode = 'safe', labels, telegramTopic }: AutomationListItem) {
  const { t } = useTranslation();
  // The lookup is checked first because the mode may be a value MODE_KEYS has no entry for. Such a
  // value is shown as it is written; reading .name from the missing entry would throw and take the
  // page down.
  const mode = permissionMode in MODE_KEYS ? t(MODE_KEYS[permissionMode].name) : permissionMode;
  return (
    <Info_Section title={t('automations.sectionSettings')}>
      <Info_Table labelWidth={LABEL_WIDTH}>
        <Info_Table.Row label={t('mode.permissionMode')} value={mode} />
        {Boolean(labels?.length) && <Info_Table.Row label={t('sidebar.labels')} value={labels?.join(', ')} />}
        {telegramTopic && <Info_Table.Row label={t('automations.labelTopic')} value={telegramTopic} />}
      </Info_Table>
    </Info_Section>
  );
}

/** Without what the window added, and without a webhook's credentials: a page may be shown to others. */
function toJson({ storedId: _id, matcherIndex: _index, lastExecutedAt: _time, ...automation }: AutomationListItem) {
  // JSON.stringify calls this for nested keys too, so an auth or headers entry inside an action is
  // masked just like one at the top. The whole value is replaced, which hides the header names
  // along with their contents. A credential stored under another key would need its key added
  // here.
  const mask = (key: string, value: unknown) => (key === 'auth' || key === 'headers' ? '•••' : value);
  return JSON.stringify(automation, mask, 2);
}

/**
 * What is left after the named props are taken out is the set of menu actions, passed on to the
 * menu as one object. onReplay is named so that it goes to the timeline and not to the menu. A new
 * prop that is no menu action has to be named here as well, or it ends up in that object.
 */
export function AutomationInfoPage({
  automation,
  executions = [],
  historyError,
  testResult,
  onReplay,
  ...actions
}: AutomationInfoPageProps) {
  const { t } = useTranslation();
  const workspace = useActiveWorkspace();
  // One editor serves both ways in, the menu's JSON entry and the popover's manual edit. Its
  // dialog has to stay in the returned tree, or open would have nothing to show.
  const editor = useConfigEditor();
  const { name, event, enabled } = automation;
  // Without an active workspace there is no edit config to build, so this is a falsy value and the
  // section gets no edit button.
  const edit = workspace && (
    <EditPopover
      trigger={<EditButton />}
      {...getEditConfig('automation-config', workspace)}
      onManualEdit={editor.open}
    />
  );
  // The test button exists just when onTest is given. Actions are keyed by position and pass that
  // same index to their row. The timeline is told whether more than one action is a webhook: two
  // webhooks and a prompt give 2 > 1, so true, while a single webhook gives false. The JSON goes
  // through escapeHidden after masking, on the finished text.
  return (
    <Info_Page>
      <Info_Page.Header
        title={name}
        titleMenu={<AutomationMenu {...actions} enabled={enabled} onEditJson={editor.open} />}
      />
      <Info_Page.Content>
        <div className="flex items-center gap-3">
          <Info_Page.Hero
            className="min-w-0 flex-1"
            avatar={<AutomationAvatar event={event} fluid />}
            title={name}
            tagline={deriveAutomationSummary(automation)}
          />
          {actions.onTest && (
            <Button variant="outline" disabled={testResult?.state === 'running'} onClick={actions.onTest}>
              <Play />
              {t('automations.runTest')}
            </Button>
          )}
        </div>
        {!enabled && <Info_Alert icon={<Pause />}>{t('automations.disabledNotice')}</Info_Alert>}
        {isClaudeOnlyEvent(event) && (
          <Info_Alert variant="info" icon={<TriangleAlert />}>
            {t('automations.claudeOnlyNotice')}
          </Info_Alert>
        )}
        {testResult && <AutomationTestPanel result={testResult} />}
        <Info_Section title={t('automations.sectionWhen')} actions={edit}>
          <When {...automation} />
        </Info_Section>
        <Info_Section title={t('automations.sectionThen')}>
          {automation.actions.map((action, index) => (
            <AutomationActionRow key={index} action={action} index={index} />
          ))}
        </Info_Section>
        {automation.actions.some(({ type }) => type === 'prompt') && <Settings {...automation} />}
        <Info_Section title={t('automations.sectionHistory')}>
          {historyError ? (
            <p role="alert" className="text-destructive-ink p-4">
              {historyError}
            </p>
          ) : (
            <AutomationEventTimeline
              entries={executions}
              onReplay={onReplay}
              hasSeveralWebhooks={automation.actions.filter(({ type }) => type === 'webhook').length > 1}
            />
          )}
        </Info_Section>
        <Info_Section title="JSON">
          <pre className="p-4 font-mono text-sm wrap-anywhere whitespace-break-spaces">
            {escapeHidden(toJson(automation))}
          </pre>
        </Info_Section>
      </Info_Page.Content>
      {editor.dialog}
    </Info_Page>
  );
}
