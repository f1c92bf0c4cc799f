/*
 * Fits outgoing content to Discord's limits and packs a button's id and data into the one string
 * that a component carries. Encoding and decoding must change together, since a press hands back
 * only what was encoded when the button was sent.
 */
import { ButtonStyle, ComponentType, type APIActionRowComponent, type APIButtonComponent } from 'discord.js';
import { cutLabel, inRows } from '../socket/button-layout.ts';
import type { ButtonPress, InlineButton } from '../contract.ts';

export const DISCORD_MAX_MESSAGE = 2000;
export const DISCORD_MAX_BUTTONS = 25;
const BUTTONS_PER_ROW = 5;
const MAX_LABEL = 80;

/** Cuts at a line's end where there is one in the second half of a chunk. */
export function chunkMessage(text: string, limit = DISCORD_MAX_MESSAGE): string[] {
  const chunks: string[] = [];
  let rest = text;
  while (rest.length > limit) {
    const lineEnd = rest.lastIndexOf('\n', limit);
    // A code point above 0xffff at the last place is a surrogate pair that the limit would split,
    // so the cut moves one unit back.
    const hardCut = rest.codePointAt(limit - 1)! > 0xffff ? limit - 1 : limit;
    const cut = lineEnd >= limit / 2 ? lineEnd : hardCut;
    chunks.push(rest.slice(0, cut));
    rest = rest.slice(cut).replace(/^\n/, '');
  }
  // Empty text still gives one empty chunk, but an empty remainder after other chunks is dropped.
  return rest || chunks.length === 0 ? [...chunks, rest] : chunks;
}

/** The id's length goes first, so that id and data may hold any character. */
export const encodeCustomId = (id: string, data?: string): string =>
  `${id.length}:${id}${data === undefined ? '' : `:${data}`}`;

export function decodeCustomId(customId: string): Pick<ButtonPress, 'buttonId' | 'data'> | undefined {
  // "3:a:b:x" gives length 3 and rest "a:b:x": index 3 is a colon, so the id is "a:b" and the data
  // "x". Without a match, end is NaN and both checks fail.
  const [, length, rest = ''] = /^(\d+):(.+)$/s.exec(customId) ?? [];
  const end = Number(length);
  if (rest.length === end) return { buttonId: rest };
  return rest[end] === ':' ? { buttonId: rest.slice(0, end), data: rest.slice(end + 1) } : undefined;
}

export function buildButtonRows(buttons: InlineButton[]): APIActionRowComponent<APIButtonComponent>[] {
  const components = buttons.slice(0, DISCORD_MAX_BUTTONS).map(({ id, label, data }): APIButtonComponent => ({
    type: ComponentType.Button,
    style: ButtonStyle.Secondary,
    custom_id: encodeCustomId(id, data),
    label: cutLabel(label, MAX_LABEL),
  }));
  return inRows(components, BUTTONS_PER_ROW).map((row) => ({ type: ComponentType.ActionRow, components: row }));
}
