/*
 * Finds a query in the prompts, the answers and the names of groups and frames. A name that
 * matches counts for each live block its holder lists, so one block can be found in several places
 * at once.
 */
import { isLive } from './canvas.ts';
import type { AirCanvas } from './types.ts';

export type AirMatchIn = 'prompt' | 'answer' | 'group';

export interface AirSearchHit {
  blockId: string;
  found: AirMatchIn[];
}

const PLACES: readonly AirMatchIn[] = ['prompt', 'answer', 'group'];
const plain = (text: string) => text.toLowerCase().replace(/\s+/g, ' ');

/**
 * The live blocks that hold the query, whatever its case, in canvas order. "group" is a chat node's or a frame's name.
 */
export function searchCanvas(
  canvas: AirCanvas,
  answers: Readonly<Record<string, string | undefined>>,
  query: string,
): AirSearchHit[] {
  const wanted = plain(query).trim();
  // Every text includes an empty string, so a blank query would otherwise match all blocks.
  if (!wanted) return [];
  const matches = (text = '') => plain(text).includes(wanted);
  const named = [...(canvas.groups ?? []), ...(canvas.frames ?? [])].filter(({ name }) => matches(name));
  const held = new Set(named.flatMap(({ blockIds }) => blockIds));
  return canvas.blocks.filter(isLive).flatMap(({ id, prompt }) => {
    const isIn = { prompt: matches(prompt), answer: matches(answers[id]), group: held.has(id) };
    const found = PLACES.filter((place) => isIn[place]);
    return found.length > 0 ? [{ blockId: id, found }] : [];
  });
}
