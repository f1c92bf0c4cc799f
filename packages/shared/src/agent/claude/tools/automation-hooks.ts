import type { SdkHookGroup } from '../../backend/types.ts';

type HookGroups = Partial<Record<string, SdkHookGroup[]>>;
type Input = Record<string, unknown>;

/** Gives the hooks another input, or spares them the call. */
const hear = (groups: SdkHookGroup[] | undefined, change: (input: Input) => Input | undefined) =>
  groups?.map((group) => ({
    ...group,
    hooks: group.hooks.map((hook) => async (input: Input) => {
      const heard = change(input);
      return heard ? hook(...([heard] as never[])) : { continue: true };
    }),
  }));

/**
 * We raise these. The SDK calls no hook at its start, one for the end with each of its processes, and for a question only
 * after our user has answered it. A message it gives with all that we tell the model besides, which a webhook would pass
 * on.
 */
const OURS = ['SessionStart', 'SessionEnd', 'PermissionRequest', 'UserPromptSubmit'];

/** What the user's automations hear from the SDK itself, in the words that all agents share. */
export function automationHooks(given: HookGroups, onStop: () => void): HookGroups {
  const { Stop, SubagentStop, PreCompact, ...others } = given;
  for (const event of OURS) delete others[event];
  return {
    ...others,
    Stop: hear(Stop, (input) => {
      onStop();
      return input;
    }),
    // Without a type it is no sub-agent, but what the program asks a model for itself, such as a summary.
    SubagentStop: hear(SubagentStop, (input) => (input.agent_type ? input : undefined)),
    PreCompact: hear(PreCompact, (input) => ({ source: input.trigger, ...input })),
  };
}
