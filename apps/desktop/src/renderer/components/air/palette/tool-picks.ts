/*
 * Turns automations into picks, filters picks by a search text, and turns a pick into the first
 * fields of a new block. The optional fields are carried along for automations; the other kinds
 * make their block from the slug alone.
 */
import type { AirBlock, AirEntityKind } from '@velto/shared/air/spec';
import { compact } from '@velto/shared/utils/compact';
import type { AutomationListItem } from '../../../lib/automations/types.ts';

export interface AirToolPick extends Partial<Pick<AirBlock, 'prompt' | 'model' | 'llmConnection' | 'permissionMode'>> {
  kind: AirEntityKind;
  slug: string;
  name: string;
}

/** Only an automation that asks an agent something can become a block. */
export function picksOfAutomation({ id, name, actions, permissionMode }: AutomationListItem): AirToolPick[] {
  // The first prompt action wins, and later ones are passed over.
  const action = actions.find((candidate) => candidate.type === 'prompt');
  if (!action?.prompt) return [];
  const { prompt, model, llmConnection } = action;
  return [{ kind: 'automation', slug: id, name, prompt, model, llmConnection, permissionMode }];
}

export function matchesPick({ name, slug }: AirToolPick, search: string): boolean {
  // A blank search becomes the empty string, which every text includes, so all picks match.
  const wanted = search.trim().toLowerCase();
  return [name, slug].some((text) => text.toLowerCase().includes(wanted));
}

/** What a pick makes of a new block. */
export function blockOfPick({ kind, slug, name, prompt = '', ...settings }: AirToolPick): Partial<AirBlock> {
  // Typed as a full Record, so a new kind won't compile until it has an entry here.
  const byKind: Record<AirEntityKind, Partial<AirBlock>> = {
    source: { sources: [slug] },
    skill: { prompt: `[skill:${slug}] ` },
    automation: { prompt, ...compact(settings) },
    flow: { prompt: `Run the "${slug}" flow.`, permissionMode: 'allow-all' },
  };
  return { fromTool: { kind, slug, name }, ...byKind[kind] };
}
