import { TurnCard, UserMessageBubble, type ActivityItem, type TurnCardProps } from '@velto/ui';
import { Play, RotateCcw } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '../../../components/ui/button.tsx';
import { entry } from '../../registry/entry.ts';
import { customerSupport, deployment, incidentResponse, simpleMix, type Workflow } from '../../samples/workflows.ts';
import { ChatColumn } from '../frames.tsx';
import { useStreamingSimulation, type Speed } from './use-streaming-simulation.ts';

const MODES = { detailed: 'Detailed', informative: 'Informative' };
const STEP_MS = 400;
const STREAMED = `${incidentResponse.response.text}\n\n\`\`\`ts\nconst name = user?.name ?? 'Guest';\n\`\`\`\n\n${deployment.response.text}`;

type Mode = keyof typeof MODES;

function Card(props: Omit<TurnCardProps, 'expandedActivityGroups' | 'onExpandedActivityGroupsChange'>) {
  const [groups, setGroups] = useState(new Set<string>());
  return (
    <TurnCard isLastResponse {...props} expandedActivityGroups={groups} onExpandedActivityGroupsChange={setGroups} />
  );
}

function StreamingSimulationTurnCard(props: { activities: ActivityItem[]; simulationSpeed: Speed }) {
  const { streamedText: text, isComplete } = useStreamingSimulation(STREAMED, props.simulationSpeed);
  return (
    <Card
      activities={props.activities}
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
  const isComplete = !isStarted || running > activities.length;
  useEffect(() => {
    if (isComplete) return undefined;
    const timer = setTimeout(() => setRunning(running + 1), STEP_MS);
    return () => clearTimeout(timer);
  }, [running, isComplete]);
  const shown = activities
    .slice(0, (running ?? Infinity) + 1)
    .map((step, index): ActivityItem => (index === running ? { ...step, status: 'running' } : step));
  return (
    <>
      <div className="bg-fill-1 mb-4 flex items-center gap-2 rounded-lg p-2">
        <Button size="sm" className="mr-auto" onClick={() => setRunning(isStarted ? undefined : 0)}>
          {isStarted ? <RotateCcw /> : <Play />}
          {isStarted ? 'Reset' : 'Play'}
        </Button>
        Display Mode:
        {Object.entries(MODES).map(([value, label]) => (
          <Button
            key={value}
            size="sm"
            variant={value === mode ? 'outline' : 'ghost'}
            onClick={() => setMode(value as Mode)}
          >
            {label}
          </Button>
        ))}
      </div>
      <UserMessageBubble content={userMessage} />
      <Card
        activities={shown}
        response={isComplete ? response : undefined}
        isComplete={isComplete}
        displayMode={mode}
        isExpanded
      />
    </>
  );
}

const TurnCardModesDemo = (props: Workflow & { initialMode: Mode }) => (
  <Playback key={props.response.messageId + props.initialMode} {...props} />
);

const frame = { layout: 'top', wrapper: ChatColumn } as const;
const { activities, response } = incidentResponse;

export const entries = [
  entry(Card, {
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
  entry(StreamingSimulationTurnCard, {
    ...frame,
    id: 'turn-card-streaming',
    name: 'Streaming',
    category: 'Turn Cards',
    description: 'An answer as it arrives, at three speeds',
    controls: { simulationSpeed: { options: ['normal', 'slow', 'fast'] } },
    sample: { activities: simpleMix.activities },
  }),
  entry(TurnCardModesDemo, {
    ...frame,
    id: 'turn-card-modes-all',
    name: 'All Tool Types',
    category: 'TurnCard Modes',
    description: 'Compare Informative vs Detailed mode with various tool types and workflows',
    controls: { initialMode: { options: ['detailed', 'informative'] } },
    sample: simpleMix,
    variants: {
      '🚨 Incident Response': incidentResponse,
      '🚀 Full-Stack Deployment': deployment,
      '💬 Customer Support': customerSupport,
      'Simple: Native + MCP Mix': simpleMix,
      'Informative Mode Preview': { ...simpleMix, initialMode: 'informative' },
    },
  }),
];
