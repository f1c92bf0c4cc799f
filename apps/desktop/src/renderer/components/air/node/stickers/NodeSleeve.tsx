/*
 * Works out which connectors and skills belong on a node's edge and which of them are lit.
 * Connectors come from the settings for the next message, the sources recorded on the blocks, and
 * markers derived from the steps of one turn; skills come from mentions in the prompts and from
 * those same steps. Steps with the status `running` light their stickers. Toggling a source writes
 * a new list back to the next settings.
 */
import { cliMarkersForCommand, isBusy, sleeveMarkerForTool, type AirBlock } from '@velto/shared/air/spec';
import { parseMentions } from '@velto/shared/mentions/index';
import type { ActivityItem } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { skillsAtom, sourcesAtom } from '../../../../atoms/entities/workspace-entities.ts';
import { toggled } from '../../../../lib/toggled.ts';
import { SkillAvatar } from '../../../entities/avatars/SkillAvatar.tsx';
import { useAirActions } from '../../air-context.ts';
import { CONTROL_MARKS } from '../control-marks.ts';
import { useBlockTurn } from '../use-block-turn.ts';
import { useNextSettings } from '../use-next-settings.ts';
import { AirNodeConnectors } from './AirNodeConnectors.tsx';
import { Sticker } from './Sticker.tsx';

/**
 * One step can yield several markers: one for the tool itself and more for the programs in its
 * command. A missing tool marker becomes an empty array, which `flat` removes.
 */
function markersOf({ toolName = '', toolInput: { command } = {} }: ActivityItem): string[] {
  return [sleeveMarkerForTool(toolName) ?? [], cliMarkersForCommand(typeof command === 'string' ? command : '')].flat();
}

/** A skill is called by its name, or read from its folder. */
function usesSkill({ toolInput: { skill, file_path: path } = {} }: ActivityItem, slug: string): boolean {
  // Only the part after the last colon counts, so `tools:review` matches the slug `review`.
  const isCalled = typeof skill === 'string' && skill.split(':').at(-1) === slug;
  // Backslashes are unified first so that Windows paths match too. The slashes around the slug
  // keep `pdf` from matching `/skills/pdf-forms/`.
  return isCalled || (typeof path === 'string' && path.replaceAll('\\', '/').includes(`/skills/${slug}/`));
}

interface NodeSleeveProps {
  chatId: string;
  blocks: readonly AirBlock[];
  last: AirBlock;
}

/** The stickers on a node's left edge: its connectors and what its runs reached for, and below them its skills. */
export function NodeSleeve({ chatId, blocks, last }: NodeSleeveProps) {
  const { workspaceId } = useAirActions();
  const [{ sources: enabled = [] }, choose] = useNextSettings(chatId, last);
  const sources = useAtomValue(sourcesAtom);
  const skills = useAtomValue(skillsAtom);
  // Follows the first busy block, or the last one when none is busy, so the hook always has a
  // block to read.
  const { activities } = useBlockTurn(blocks.find(({ status }) => isBusy(status)) ?? last);
  const running = activities.filter(({ status }) => status === 'running');
  // Recorded sources cover all blocks, but step markers cover only the turn read above.
  const used = [...blocks.flatMap(({ usedSources = [] }) => usedSources), ...activities.flatMap(markersOf)];
  // The line break keeps the end of one prompt from running into the start of the next.
  const prompts = blocks.map(({ prompt }) => prompt).join('\n');
  const mentioned = parseMentions(
    prompts,
    skills.map(({ slug }) => slug),
    [],
  ).skills;
  const shownSkills = skills.filter(
    ({ slug }) => mentioned.includes(slug) || activities.some((step) => usesSkill(step, slug)),
  );
  // The tall sleeve ignores the pointer so that clicks pass through its empty areas; the stickers
  // turn it on again for themselves. Entries go through a Set that keeps the first position:
  // enabled `a, b` and used `b, c` give `a, b, c`.
  return (
    <div
      {...CONTROL_MARKS}
      className="pointer-events-none absolute inset-y-0 right-full flex w-72 flex-col items-end justify-between gap-4 py-16"
    >
      <AirNodeConnectors
        sources={sources}
        entries={[...new Set([...enabled, ...used])]}
        enabledSlugs={enabled}
        activeSlugs={new Set(running.flatMap(markersOf))}
        onToggleSlug={(slug) => choose({ sources: toggled(enabled, slug) })}
      />
      <ul className="flex max-h-[60%] min-h-14 shrink-0 flex-col items-end gap-2 overflow-y-auto py-2 [scrollbar-width:none] empty:hidden">
        {shownSkills.map((skill) => (
          <Sticker
            key={skill.slug}
            name={skill.metadata.name || skill.slug}
            isLit={running.some((step) => usesSkill(step, skill.slug))}
          >
            <SkillAvatar skill={skill} workspaceId={workspaceId} size="lg" />
          </Sticker>
        ))}
      </ul>
    </div>
  );
}
