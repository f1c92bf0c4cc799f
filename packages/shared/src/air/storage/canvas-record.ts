/*
 * Turns whatever a canvas file holds into a canvas whose known fields have the right kinds. Each
 * member is parsed by the schema of its list, where fields with a fallback can't fail and the
 * others decide whether the member stays. Saving runs the same conversion on the canvas it is
 * given, and compares counts to learn whether the stored file held members that would be lost.
 */
import { z } from 'zod';
import { isRecord } from '../../utils/is-record.ts';
import { cutName } from '../../utils/read-name.ts';
import { compact } from '../../utils/compact.ts';
import type { AirCanvas } from '../types.ts';
import { isStorableId } from './paths.ts';

/**
 * People and agents edit these files. A member without id or place is left out; a field of the wrong kind is dropped.
 */

const optional = <T extends z.ZodType>(schema: T) => schema.optional().catch(undefined);
const text = optional(z.string());
const name = optional(z.string().overwrite(cutName));
const number = optional(z.number());
const texts = optional(z.array(z.string()));
/**
 * An id that can't be stored fails the member, since block ids become file names; a bad creation
 * time only becomes 0.
 */
const identity = { id: z.string().refine(isStorableId), createdAt: z.number().catch(0) };
const place = { x: z.number(), y: z.number() };
const holder = { ...identity, blockIds: z.array(z.string()).catch([]), name };

/**
 * Loose, so fields not named here survive a load and a save.
 */
const Block = z.looseObject({
  ...identity,
  ...place,
  width: number,
  prompt: z.string().catch(''),
  enabled: z.boolean().catch(true),
  status: z.enum(['idle', 'queued', 'running', 'awaiting-auth', 'awaiting-answer', 'done', 'error']).catch('idle'),
  deletedAt: number,
  model: text,
  llmConnection: text,
  permissionMode: optional(z.enum(['safe', 'ask', 'allow-all'])),
  sources: texts,
  files: texts,
  usedSources: texts,
  sessionId: text,
  error: text,
  made: optional(z.array(z.looseObject({ kind: z.string(), slug: z.string() }))),
  usage: optional(z.looseObject({ ms: z.number() })),
  fromTool: optional(z.looseObject({ kind: z.string(), slug: z.string(), name: z.string() })),
  code: optional(z.looseObject({ language: z.string(), source: z.string(), output: text, error: text })),
  artefact: optional(z.looseObject({ kind: z.string(), source: z.string() })),
});
/**
 * Not loose, unlike the others: an edge keeps only its two ends.
 */
const Edge = z.object({ from: z.string(), to: z.string() });
const Group = z.looseObject({
  ...holder,
  ...place,
  width: number,
  height: number,
  icon: name,
  color: text,
  cover: text,
});
const Frame = z.looseObject({ ...holder, tone: text, instructions: text });
const Folder = z.looseObject({ ...holder, ...place, name: z.string().overwrite(cutName).catch('') });

type StoredCanvas = Record<string, unknown> & { blocks: unknown[]; edges: unknown[] };

/**
 * Without both lists a file counts as damaged; the other lists may be missing.
 */
export const isStoredCanvas = (stored: unknown): stored is StoredCanvas =>
  isRecord(stored) && Array.isArray(stored.blocks) && Array.isArray(stored.edges);

function membersOf(list: unknown, schema: z.ZodType<Record<string, unknown>>): unknown[] | undefined {
  if (!Array.isArray(list)) return undefined;
  const members = new Map<unknown, unknown>();
  for (const entry of list) {
    const member = schema.safeParse(entry).data;
    if (!member) continue;
    // The first member with an id wins and later ones are dropped. Edges have no id, so each
    // parsed object is its own key and even equal edges all stay.
    const key = member.id ?? member;
    if (!members.has(key)) members.set(key, compact(member));
  }
  return [...members.values()];
}

/**
 * The given id replaces the stored one, and top-level fields not listed here are dropped. `now`
 * only stands in for an update time that is missing or no number.
 */
export function toCanvas(stored: StoredCanvas | AirCanvas, id: string, now: number): AirCanvas {
  return compact({
    version: number.parse(stored.version) ?? 1,
    id,
    name: name.parse(stored.name) || undefined,
    icon: name.parse(stored.icon) || undefined,
    deletedAt: number.parse(stored.deletedAt),
    blocks: membersOf(stored.blocks, Block),
    edges: membersOf(stored.edges, Edge),
    groups: membersOf(stored.groups, Group),
    frames: membersOf(stored.frames, Frame),
    folders: membersOf(stored.folders, Folder),
    instructions: text.parse(stored.instructions),
    updatedAt: number.parse(stored.updatedAt) ?? now,
  }) as AirCanvas;
}

export const lostMembers = (stored: StoredCanvas, canvas: AirCanvas): boolean =>
  (['blocks', 'groups', 'frames', 'folders'] as const).some((field) => {
    const list = stored[field];
    // Duplicates count as lost as well as unreadable members: three stored blocks of which one has
    // no `x` leave two, so this is true. A field that holds no list at all is not counted, and
    // neither are edges.
    return Array.isArray(list) && list.length !== canvas[field]?.length;
  });
