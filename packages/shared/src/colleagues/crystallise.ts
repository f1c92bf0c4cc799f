/*
 * Turns the chain of canvas blocks that ends at one block into a colleague record, without saving
 * it. The chain is the context of the block plus the block itself: its prompts become the steps,
 * and the settings of its links are merged into one value or one list of distinct entries each. It
 * throws when the block is unknown or disabled, or when no link has a prompt.
 */
import { contextFor, findBlock, type AirCanvas } from '../air/spec.ts';
import { compact } from '../utils/compact.ts';
import { parseMentions } from '../mentions/index.ts';
import { COLLEAGUE_VERSION, type Colleague, type CrystalliseRequest } from './types.ts';

const distinct = (values: (string | undefined)[]) => [...new Set(values.filter((value) => value !== undefined))];

function theOnly(values: (string | undefined)[]): string | undefined {
  const named = distinct(values);
  // Links that disagree leave the setting out: "a", "a" and undefined give "a", while "a" and "b"
  // give undefined.
  return named.length === 1 ? named[0] : undefined;
}

/** With no skill to be had, every mentioned one counts as invalid. */
const skillsIn = (prompt: string) => parseMentions(prompt, [], []).invalidSkills;

/** Freezes the chain of blocks that ends at one block into a colleague. */
export function crystallise(input: CrystalliseRequest & { canvas: AirCanvas; id: string; now: number }): Colleague {
  const { canvas, blockId, id, name, role, icon, now } = input;
  const block = findBlock(canvas, blockId);
  if (!block) throw new Error(`Air: no block ${blockId} on this canvas`);
  if (!block.enabled) throw new Error('Air: cannot crystallise at a block that is out of context');
  const chain = [...contextFor(blockId, canvas), block];
  // A link with a blank prompt gives no step, but its model, sources and files still count below.
  const steps = chain.map((link) => ({ blockId: link.id, prompt: link.prompt.trim() })).filter(({ prompt }) => prompt);
  if (steps.length === 0) throw new Error('Air: nothing to crystallise — the chain has no prompts');
  return compact({
    version: COLLEAGUE_VERSION,
    id,
    name,
    role,
    icon,
    steps,
    model: theOnly(chain.map(({ model }) => model)),
    llmConnection: theOnly(chain.map(({ llmConnection }) => llmConnection)),
    sources: distinct(chain.flatMap(({ sources }) => sources)),
    skills: distinct(chain.flatMap(({ prompt }) => skillsIn(prompt))),
    files: distinct(chain.flatMap(({ files }) => files)),
    bornFrom: { blockId, at: now },
    createdAt: now,
    updatedAt: now,
  });
}
