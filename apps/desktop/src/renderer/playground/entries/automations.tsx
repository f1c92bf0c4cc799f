/*
 * Lists the automation components for the playground, each with sample props, controls and
 * variants. Small wrappers stand between an entry and the real component where that needs state or
 * data: they find a sample by name, keep its switch in local state, or play a test with a timer.
 * Nothing here runs an automation; the other actions are only logged. The list panel differs from
 * the rest in that its data is seeded through the mock and not passed as props.
 */
import { VALID_EVENTS } from '@velto/shared/automations/constants';
import { useState } from 'react';
import { AutomationCard } from '../../components/automations/AutomationCard.tsx';
import { AutomationsListPanel } from '../../components/automations/AutomationsListPanel.tsx';
import { CronBuilder } from '../../components/automations/CronBuilder.tsx';
import { AutomationAvatar } from '../../components/automations/marks.tsx';
import { getEventDisplayName } from '../../components/automations/model/events.ts';
import { AutomationEventTimeline } from '../../components/automations/page/AutomationEventTimeline.tsx';
import { AutomationInfoPage } from '../../components/automations/page/AutomationInfoPage.tsx';
import { AutomationTestPanel } from '../../components/automations/page/AutomationTestPanel.tsx';
import type { TestResult } from '../../lib/automations/types.ts';
import { answerAutomations } from '../mock/mock-automations.ts';
import { entry } from '../registry/entry.ts';
import { mockAutomations, mockExecutions, mockWebhookExecutions } from '../samples/automations.ts';
import { ChatColumn } from './frames.tsx';
import { log } from './log.ts';

const category = 'Automations';
/**
 * Samples are chosen by name, so names should be unique: `useCopy` takes the first that matches.
 */
const sample = { options: mockAutomations.map(({ name }) => name) };

/**
 * Gives a sample with a switch that can be flipped without touching the shared mock object.
 * `enabled` stays undefined until the first flip, and until then the sample's own value shows;
 * `??` lets a chosen `false` stand. An unknown name falls back to the first sample, so the mock
 * list must not be empty.
 */
function useCopy(name: string) {
  const [enabled, setEnabled] = useState<boolean>();
  const automation = mockAutomations.find((known) => known.name === name) ?? mockAutomations[0]!;
  return [{ ...automation, enabled: enabled ?? automation.enabled }, setEnabled] as const;
}

function Page({ name }: { name: string }) {
  const [automation, setEnabled] = useCopy(name);
  const [result, setResult] = useState<TestResult>({ state: 'idle' });
  // Plays a test without running one: the result is `running` for 1500 ms, then a success with a
  // fixed duration of 42. It never ends in an error; the test panel entry shows that state.
  const test = () => {
    setResult({ state: 'running' });
    setTimeout(() => setResult({ state: 'success', duration: 42 }), 1500);
  };
  // The switch is worked out here as the opposite of what is shown, so whatever the page passes to
  // the handler is ignored. `Card` does it the other way and takes the new value from its
  // component.
  return (
    <div className="h-[640px] w-full">
      <AutomationInfoPage
        automation={automation}
        executions={mockExecutions}
        testResult={result}
        onTest={test}
        onDuplicate={log('Duplicate')}
        onDelete={log('Delete')}
        onToggleEnabled={() => setEnabled(!automation.enabled)}
      />
    </div>
  );
}

/**
 * `log` takes a label and returns the function that logs, hence the double call that adds the id
 * of the tested automation.
 */
function Card({ name, defaultExpanded }: { name: string; defaultExpanded: boolean }) {
  const [automation, setEnabled] = useCopy(name);
  return (
    <AutomationCard
      automation={automation}
      defaultExpanded={defaultExpanded}
      onToggleEnabled={setEnabled}
      onTest={() => log('Test automation:')(automation.id)}
    />
  );
}

/**
 * The props are unused in the drawing. `empty` exists for the entry's `seed`, which needs it to
 * decide what the mock answers.
 */
const List = (_props: { empty: boolean }) => (
  <div className="h-[560px] w-80">
    <AutomationsListPanel state={{ navigator: 'automations', details: null }} />
  </div>
);

/**
 * The sizes all use one event, so that only the size differs between them. The second part walks
 * `VALID_EVENTS`, so an event added there turns up here without a change.
 */
function Avatars() {
  return (
    <div className="grid grid-cols-2 gap-3 md:grid-cols-4">
      <h3 className="col-span-full font-semibold">Sizes</h3>
      <div className="col-span-full flex items-end gap-3">
        {(['xs', 'sm', 'md', 'lg'] as const).map((size) => (
          <span key={size} className="text-faint flex flex-col items-center gap-1 text-xs">
            <AutomationAvatar event="SchedulerTick" size={size} />
            {size}
          </span>
        ))}
      </div>
      <h3 className="col-span-full font-semibold">All Events</h3>
      {VALID_EVENTS.map((event) => (
        <span key={event} className="flex items-center gap-2">
          <AutomationAvatar event={event} />
          {getEventDisplayName(event)}
        </span>
      ))}
    </div>
  );
}

/**
 * Duration and error text are passed in every state, even `success` or `idle`; which of them
 * appears is up to the panel.
 */
const TestPanel = ({ state }: Pick<TestResult, 'state'>) => (
  <AutomationTestPanel result={{ state, duration: 42, stderr: 'Failed to create session: Connection refused' }} />
);

/**
 * Each entry pairs a component with an id, which must stay unique in this list. A variant names
 * only the props that differ from the samples. The cron entry's `onChange` hands back a new
 * `value`, as the builder's text is a prop; its sample `0 9 * * 1-5` means 9:00 from Monday to
 * Friday, while the `Incomplete` variant has four of the five fields.
 */
export const entries = [
  entry(List, {
    id: 'automations-list-panel',
    name: 'AutomationsListPanel',
    category,
    description: 'The navigator of the automations.',
    sample: { empty: false },
    variants: { Empty: { empty: true } },
    // Hands the mock and the `empty` prop to `answerAutomations`, so the panel asks for its data
    // the way it does in the app.
    seed: ({ empty }, { mock }) => answerAutomations(mock, empty),
  }),
  entry(Page, {
    id: 'automation-info-page',
    name: 'AutomationInfoPage',
    category,
    description: 'One automation with its history; its test is played.',
    controls: { name: sample },
  }),
  entry(Card, {
    id: 'automation-card',
    name: 'AutomationCard',
    category,
    description: 'Folds open to its trigger and its actions.',
    controls: { name: sample, defaultExpanded: true },
  }),
  entry(Avatars, {
    id: 'automation-avatar',
    name: 'AutomationAvatar',
    category,
    description: 'Every size and every event.',
  }),
  entry(CronBuilder, {
    id: 'cron-builder',
    name: 'CronBuilder',
    category,
    description: 'A schedule as presets, fields and text.',
    controls: { value: '0 9 * * 1-5', timezone: 'Europe/Budapest' },
    events: { onChange: (_, value) => ({ value }) },
    variants: { Incomplete: { value: '0 9 * *' } },
  }),
  entry(TestPanel, {
    id: 'automation-test-panel',
    name: 'AutomationTestPanel',
    category,
    description: 'The outcome of a test.',
    controls: { state: { options: ['success', 'error', 'running', 'idle'] } },
  }),
  entry(AutomationEventTimeline, {
    id: 'automation-event-timeline',
    name: 'AutomationEventTimeline',
    category,
    description: 'Past runs; those of webhooks fold open.',
    wrapper: ChatColumn,
    sample: { entries: mockExecutions },
    events: { onReplay: 'log' },
    variants: { Webhooks: { entries: mockWebhookExecutions }, Empty: { entries: [] } },
  }),
];
