/*
 * Registers the playground entries for turn cards: a plain one, nested calls, an answer that
 * streams in, and workflows that can be played step by step. The first two use the folding card
 * directly, while streaming takes its text and its end from a simulation hook. Playback keeps one
 * number, the step that runs, and derives from it which steps show, whether the turn is complete
 * and whether the answer appears. A timer moves the number on until the end.
 */
import { UserMessageBubble, type ActivityItem } from '@velto/ui';
import { Play, RotateCcw } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '../../../components/ui/button.tsx';
import { entry } from '../../registry/entry.ts';
import { deepNestedActivities, multipleNestedTasks } from '../../samples/nested-activities.ts';
import {
  customerSupport,
  deployment,
  incidentResponse,
  shortMix,
  simpleMix,
  type Workflow,
} from '../../samples/workflows.ts';
import { ChatColumn } from '../frames.tsx';
import { log } from '../log.ts';
import { Segments } from '../Segments.tsx';
import { FoldingTurnCard } from './FoldingTurnCard.tsx';
import { useStreamingSimulation, type Speed } from './use-streaming-simulation.ts';

/**
 * The keys define the Mode type, which also indexes HINTS, so a new mode needs a hint as well.
 */
const MODES = { informative: 'Informative', detailed: 'Detailed' };
const HINTS = {
  informative: 'Hides MCP/API tool names and params, shows only source + intent',
  detailed: 'Shows full tool names, params, and all metadata',
};
const STEP_MS = 1000;
const BEFORE_ANSWER_MS = 300;
const OPENERS = { onOpenFile: log('Open file:'), onOpenUrl: log('Open URL:') };
/**
 * Puts a code block between two sample answers; the blank lines around the fence keep it apart
 * from the text.
 */
const STREAMED = `${incidentResponse.response.text}\n\n\`\`\`ts\nconst name = user?.name ?? 'Guest';\n\`\`\`\n\n${deployment.response.text}`;

type Mode = keyof typeof MODES;

function StreamingSimulationTurnCard(props: { activities: ActivityItem[]; intent?: string; simulationSpeed: Speed }) {
  // One flag drives the card and its answer: `isStreaming` is the opposite of `isComplete`, so the
  // two cannot disagree.
  const { streamedText: text, isComplete } = useStreamingSimulation(STREAMED, props.simulationSpeed);
  return (
    <FoldingTurnCard
      {...OPENERS}
      activities={props.activities}
      intent={props.intent}
      response={{ text, messageId: 'answer', isStreaming: !isComplete }}
      isComplete={isComplete}
    />
  );
}

function Playback({ userMessage, activities, response, initialMode }: Workflow & { initialMode: Mode }) {
  const [mode, setMode] = useState(initialMode);
  /** The step that runs; absent before the playback. */
  const [running, setRunning] = useState<number>();
  const isStarted = running !== undefined;
  // With three activities, 0 to 2 name the running step, 3 is the pause in which the steps are
  // done and the answer is still due, and 4 is the end. Undefined counts as complete too, so the
  // whole turn shows before Play is pressed.
  const isComplete = !isStarted || running > activities.length;
  // Runs one timer for each value of `running`. A change of display mode leaves the dependencies
  // alone and does not restart the wait. Reset clears the timer, which would otherwise start the
  // playback again at the next step.
  useEffect(() => {
    if (isComplete) return undefined;
    // A step takes from 1000 to just under 2000 ms, and the pause before the answer 300 ms.
    // Without activities, 0 goes straight to that pause.
    const wait = running < activities.length ? STEP_MS * (1 + Math.random()) : BEFORE_ANSWER_MS;
    const timer = setTimeout(() => setRunning(running + 1), wait);
    return () => clearTimeout(timer);
  }, [running, isComplete, activities.length]);
  // At `running` 1 the slice keeps two steps, the first as recorded and the second marked as
  // running. Before the playback, Infinity keeps the whole list and no index equals undefined, so
  // nothing is marked. The marked step is a copy; the sample stays as it was.
  const shown = activities
    .slice(0, (running ?? Infinity) + 1)
    .map((step, index): ActivityItem => (index === running ? { ...step, status: 'running' } : step));
  return (
    <>
      <div className="bg-fill-1 mb-4 flex flex-wrap items-center gap-2 rounded-lg p-2">
        <Button size="sm" onClick={() => setRunning(isStarted ? undefined : 0)}>
          {isStarted ? <RotateCcw /> : <Play />}
          {isStarted ? 'Reset' : 'Play'}
        </Button>
        <span className="border-line-strong border-l pl-2">Display Mode:</span>
        <Segments labels={MODES} value={mode} onChange={setMode} />
        <span className="text-faint text-xs">{HINTS[mode]}</span>
      </div>
      <UserMessageBubble content={userMessage} />
      <FoldingTurnCard
        {...OPENERS}
        onOpenActivityDetails={({ id, toolName }) => log('Open activity details:')(id, toolName)}
        activities={shown}
        response={isComplete ? response : undefined}
        isComplete={isComplete}
        displayMode={mode}
        isExpanded
      />
    </>
  );
}

/**
 * Playback reads `initialMode` at mount only and keeps its step number, so another workflow or
 * mode has to mount a new one. Otherwise a step number from a long workflow would carry over to a
 * shorter one.
 */
const TurnCardModesDemo = (props: Workflow & { initialMode: Mode }) => (
  <Playback key={props.response.messageId + props.initialMode} {...props} />
);

const frame = { layout: 'top', wrapper: ChatColumn } as const;
/**
 * Serves the entries below; inside Playback the same names are its own props.
 */
const { activities, response } = incidentResponse;

/**
 * A workflow is a whole set of props, so a variant swaps message, activities and response as one.
 * `Failed` takes the eighth activity of the incident, and its `!` silences the compiler, so that
 * sample has to keep at least eight.
 */
export const entries = [
  entry(FoldingTurnCard, {
    ...frame,
    id: 'turn-card',
    name: 'Turn card',
    category: 'Turn Cards',
    description: 'What the agent did and said in answer to one message',
    controls: { isComplete: true },
    sample: { activities, response },
    events: { onBranch: 'log', onShareBlock: 'log', onAcceptPlan: 'log', onOpenActivityDetails: 'log' },
    variants: {
      Working: { isComplete: false, response: undefined, activities: [{ ...activities[0]!, status: 'running' }] },
      Failed: { activities: [{ ...activities[7]!, status: 'error', error: '2 tests failed' }] },
      Plan: { response: { ...response, isPlan: true } },
    },
  }),
  entry(FoldingTurnCard, {
    ...frame,
    id: 'nested-activities',
    name: 'Nested Activity',
    category: 'Chat',
    description: 'Calls that sub-agents make, one and two levels deep',
    controls: { isComplete: true, isExpanded: true },
    sample: { activities: multipleNestedTasks },
    events: { onOpenActivityDetails: 'log' },
    variants: { 'A task inside a task': { activities: deepNestedActivities } },
  }),
  entry(StreamingSimulationTurnCard, {
    ...frame,
    id: 'turn-card-streaming',
    name: 'Streaming',
    category: 'Turn Cards',
    description: 'An answer as it arrives, at three speeds',
    controls: { intent: 'Looking into the incident', simulationSpeed: { options: ['normal', 'slow', 'fast'] } },
    sample: { activities: simpleMix.activities },
  }),
  entry(TurnCardModesDemo, {
    ...frame,
    id: 'turn-card-modes-all',
    name: 'All Tool Types',
    category: 'TurnCard Modes',
    description: 'Compare Informative vs Detailed mode with various tool types and workflows',
    controls: { initialMode: { options: { Informative: 'informative', Detailed: 'detailed' }, value: 'detailed' } },
    sample: shortMix,
    variants: {
      '🚨 Incident Response': incidentResponse,
      '🚀 Full-Stack Deployment': deployment,
      '💬 Customer Support': customerSupport,
      'Simple: Native + MCP Mix': simpleMix,
      'Informative Mode Preview': { ...simpleMix, initialMode: 'informative' },
    },
    notes: {
      initialMode: 'Starting display mode',
      '🚨 Incident Response': 'Production incident: Sentry → Slack → GitHub → Fix → Deploy (12 steps)',
      '🚀 Full-Stack Deployment': 'Feature development through CI/CD to production (16 steps)',
      '💬 Customer Support': 'Cross-platform support: Gmail → Stripe → Tracker → Slack (10 steps)',
      'Simple: Native + MCP Mix': 'Quick demo with native tools and MCP sources',
      'Informative Mode Preview': 'Same mix starting in Informative mode',
    },
  }),
];
