/*
 * Joins a session's activities with two pieces of window state before handing them to the
 * timeline. Prices are looked up in the configured sources, and workflow progress is copied from
 * the background task with the same `toolUseId`. Both results are memoized, so that the memoized
 * timeline gets equal props until its inputs really change.
 */
import type { ActivityItem } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { useCallback, useMemo } from 'react';
import { backgroundTasksAtomFamily } from '../../../../atoms/sessions/background-tasks.ts';
import { sourcesAtom } from '../../../../atoms/entities/workspace-entities.ts';
import { AirChatTimeline } from './AirChatTimeline.tsx';

interface BlockStepsProps {
  sessionId: string;
  activities: ActivityItem[];
  running: boolean;
}

/** The timeline with what the window knows beside the messages: the connectors' prices, the progress of workflows. */
export function BlockSteps({ sessionId, activities, running }: BlockStepsProps) {
  const sources = useAtomValue(sourcesAtom);
  const tasks = useAtomValue(backgroundTasksAtomFamily(sessionId));
  // The closing `__` keeps a slug from matching a longer one: `mcp__git__` does not fit
  // `mcp__github__search`. Tools of no known source cost 0.
  const toolCost = useCallback(
    (toolName: string) =>
      sources.find(({ config }) => toolName.startsWith(`mcp__${config.slug}__`))?.config.costPerCallUsd ?? 0,
    [sources],
  );
  const steps = useMemo(() => {
    const withProgress = (step: ActivityItem) => {
      const { workflowId, agentsCompleted, agentTypesCompleted } =
        tasks.find(({ toolUseId }) => toolUseId === step.toolUseId) ?? {};
      // Copies the step rather than writing to it, and returns the same object when no workflow
      // belongs to it.
      return workflowId ? { ...step, workflowId, agentsCompleted, agentTypesCompleted } : step;
    };
    return activities.map(withProgress);
  }, [activities, tasks]);
  return <AirChatTimeline activities={steps} running={running} toolCost={toolCost} />;
}
