/*
 * Lets the user pick a flow, fill in its params and choose a schedule or an event, then stores all
 * of it as one new automation. Which flow is preselected comes from a shared request atom;
 * choosing another flow writes its slug back there, and clearing the atom is how the dialog asks
 * to be closed. The trigger's state lives in one hook whose result is spread into the trigger
 * fields and also read on save. Creating is possible once a flow is there and both the trigger and
 * the params report that they are ready.
 */
import { Spinner } from '@velto/ui';
import { useAtom } from 'jotai';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { flowAutomationRequestAtom, flowLists, type FlowListItem } from '../../atoms/entities/flows.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useEntityList } from '../../hooks/use-workspace-entities.ts';
import { validateCron } from '../../lib/automations/cron.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { FlowParamFields, useParamForm } from '../entities/flows/FlowParamFields.tsx';
import { SettingsSegmentedControl } from '../settings/SettingsSegmentedControl.tsx';
import { Field } from '../ui/field.tsx';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Select } from '../ui/select.tsx';
import { failWith } from '../ui/show-failure.ts';
import { toast } from '../ui/toaster.tsx';
import { CronBuilder } from './CronBuilder.tsx';
import { checkMatcher } from './model/check-config.ts';
import { getEventDisplayName } from './model/events.ts';
import { PatternInput } from './PatternInput.tsx';

/** No agent events: they fire with every tool call, also in the flow's own steps. */
const FLOW_EVENTS = ['LabelAdd', 'LabelRemove', 'FlagChange', 'SessionStatusChange', 'PermissionModeChange'];
/**
 * Mondays at 09:00.
 */
const DEFAULT_CRON = '0 9 * * 1';
const KINDS = ['schedule', 'event'] as const;

/**
 * Holds the trigger form and derives from it the event name, the matcher fields and whether they
 * can be saved. Schedule and event inputs share one state object, so switching the kind back and
 * forth loses nothing that was entered.
 */
function useTrigger() {
  const [form, setForm] = useState(() => ({
    kind: 'schedule' as (typeof KINDS)[number],
    cron: DEFAULT_CRON,
    cronText: DEFAULT_CRON,
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    event: 'LabelAdd',
    pattern: '',
  }));
  // A schedule is stored as a matcher of the event SchedulerTick, so the event chosen in the other
  // mode is ignored here.
  const isSchedule = form.kind === 'schedule';
  const event = isSchedule ? 'SchedulerTick' : form.event;
  // Only the fields of the current kind go into the matcher. A pattern of nothing but spaces
  // becomes undefined, so it is not sent as an empty pattern.
  const fields = isSchedule
    ? { cron: form.cron, timezone: form.timezone }
    : { matcher: form.pattern.trim() || undefined };
  // The builder tells of these itself.
  const isMalformed = isSchedule && validateCron(form.cronText) !== undefined;
  // The schema wants actions too, and the real flow may not be known yet, so one with a made-up
  // slug takes its place. A problem found here is thus about the trigger, not about the chosen
  // flow.
  const problem = isMalformed
    ? undefined
    : checkMatcher(event, { ...fields, actions: [{ type: 'flow', flow: 'any' }] });
  // Merges into the latest state rather than the rendered one. The builder reports the cron and
  // its text through separate callbacks, and two patches in a row must not undo each other.
  const change = (patch: Partial<typeof form>) => setForm((last) => ({ ...last, ...patch }));
  // Malformed cron text leaves the problem undefined, so readiness has to test both.
  return { form, change, event, fields, problem, isReady: !isMalformed && !problem };
}

/**
 * Draws the inputs for the current kind. The problem is shown below the builder for a schedule and
 * as the field's error for a pattern, as the two kinds never show together.
 */
function TriggerFields({ form, change, problem }: ReturnType<typeof useTrigger>) {
  const { t } = useTranslation();
  const when = t('automations.sectionWhen');
  return (
    <>
      <div className="flex items-center justify-between gap-3">
        <span className="font-medium">{when}</span>
        <SettingsSegmentedControl
          ariaLabel={when}
          value={form.kind}
          onValueChange={(kind) => change({ kind })}
          options={KINDS.map((value) => ({ value, label: t(`automations.flowAutomationTrigger.${value}`) }))}
        />
      </div>
      {form.kind === 'schedule' ? (
        <>
          <CronBuilder
            value={form.cron}
            timezone={form.timezone}
            onChange={(cron) => change({ cron })}
            onTextChange={(cronText) => change({ cronText })}
          />
          {problem && (
            <p role="alert" className="text-destructive-ink text-sm">
              {problem}
            </p>
          )}
        </>
      ) : (
        <>
          <Select
            aria-label={when}
            value={form.event}
            onValueChange={(event) => change({ event })}
            items={FLOW_EVENTS.map((value) => ({ value, label: getEventDisplayName(value) }))}
          />
          <Field
            label={t('automations.labelPattern')}
            help={t('automations.flowAutomationMatcherHelp')}
            error={problem}
          >
            {(control) => (
              <PatternInput
                {...control}
                event={form.event}
                placeholder="^urgent$"
                value={form.pattern}
                onChange={({ target }) => change({ pattern: target.value })}
              />
            )}
          </Field>
        </>
      )}
    </>
  );
}

/** An action's params are plain values, so JSON travels as its text; the run reads it again. */
function toAction({ slug }: FlowListItem, { coerced, values }: ReturnType<typeof useParamForm>) {
  // With coerced values { count: 3, opts: { a: 1 } }, count stays 3 while opts is sent as the text
  // the user typed for it. A null goes the same way, because typeof null is 'object' as well.
  const params = Object.entries(coerced).map(([name, value]) => [
    name,
    typeof value === 'object' ? values[name] : value,
  ]);
  // Spreading false adds nothing, so a flow without params gets no params key at all.
  return { type: 'flow', flow: slug, ...(params.length > 0 && { params: Object.fromEntries(params) }) };
}

/** Makes a flow run by itself. */
export function FlowAutomationDialog() {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  // The request is both the preselection and the open state: a slug picks a flow, null ends the
  // dialog.
  const [request, setRequest] = useAtom(flowAutomationRequestAtom);
  const [listed, load] = useEntityList(flowLists, activeWorkspaceId);
  // The engine refuses a flow that asks for something when nobody is there to answer.
  const flows = listed.filter(({ valid, ask }) => valid && !ask);
  // The requested slug may be missing from the list, because the flow is invalid, asks for
  // something or hasn't loaded. Then the first flow left is used, and with an empty list there is
  // none.
  const flow = flows.find(({ slug }) => slug === request?.slug) ?? flows[0];
  const trigger = useTrigger();
  const params = useParamForm(flow);
  // Takes the flow as an argument because the outer one can be undefined. The request is cleared
  // after the awaited call, so a refused create skips the toast and keeps the request with
  // everything entered.
  const save = async (chosen: FlowListItem) => {
    const name = t('automations.flowAutomationName', { flow: chosen.title });
    // The trigger's fields lie directly on the matcher, next to its name and actions. The event is
    // no part of it and is passed to the call separately.
    const matcher = { name, enabled: true, ...trigger.fields, actions: [toAction(chosen, params)] };
    await desktopApi().createAutomation(activeWorkspaceId, trigger.event, matcher);
    toast.success(t('automations.flowAutomationCreated'));
    setRequest(null);
  };
  // Submitting needs a flow, which is what allows the non-null assertion in onSubmit. Without a
  // flow, the body shows a spinner while loading, and otherwise the load error or a note that
  // there is nothing to choose.
  return (
    <FormDialog
      title={t('automations.flowAutomationTitle')}
      description={t('automations.flowAutomationHelp')}
      submitLabel={t('common.create')}
      canSubmit={Boolean(flow) && trigger.isReady && params.isReady}
      onSubmit={() => save(flow!).catch(failWith(t('automations.flowAutomationFailed')))}
      onClose={() => setRequest(null)}
    >
      {!flow &&
        (load.isLoading ? (
          <Spinner className="mx-auto" />
        ) : (
          <p>{load.error ?? t('automations.flowAutomationNoFlows')}</p>
        ))}
      {flow && (
        <>
          <Field
            label={t('automations.flowAutomationFlow')}
            help={flow.description === flow.title ? undefined : flow.description}
          >
            {(control) => (
              <Select
                {...control}
                value={flow.slug}
                onValueChange={(slug) => setRequest({ slug })}
                items={flows.map(({ slug, title }) => ({ value: slug, label: title }))}
              />
            )}
          </Field>
          <FlowParamFields {...params} />
          <TriggerFields {...trigger} />
        </>
      )}
    </FormDialog>
  );
}
