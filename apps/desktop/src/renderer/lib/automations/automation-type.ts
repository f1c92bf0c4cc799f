/*
 * Sorts a trigger into one of three types; whatever is neither the scheduler's tick nor an agent
 * event is 'event'.
 */
import { AGENT_EVENTS } from '@velto/shared/automations/constants';
import type { AutomationType } from '../../../shared/navigation-state.ts';
import type { AutomationTrigger } from './types.ts';

export function getAutomationType(event: AutomationTrigger): AutomationType {
  if (event === 'SchedulerTick') return 'scheduled';
  return AGENT_EVENTS.some((known) => known === event) ? 'agentic' : 'event';
}
