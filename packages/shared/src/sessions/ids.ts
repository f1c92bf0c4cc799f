import { basename } from 'node:path';
import { ADJECTIVES, NOUNS } from './id-words.ts';

export { ADJECTIVES, NOUNS } from './id-words.ts';

const MAX_DRAWS = 100;
const MAX_SUFFIX = 99;

interface ParsedSessionId {
  /** Six digits: year, month and day of the creation. */
  datePrefix: string;
  /** Local midnight of that day. */
  date: Date;
  /** The adjective and the noun. */
  slug: string;
  suffix?: number;
}

export function generateDatePrefix(date: Date = new Date()): string {
  return [date.getFullYear() % 100, date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, '0'))
    .join('');
}

export function generateHumanSlug(): string {
  return `${draw(ADJECTIVES)}-${draw(NOUNS)}`;
}

/** An id that people can read and tell apart, as in 260228-high-comet. */
export function generateUniqueSessionId(existingIds: Iterable<string>, date: Date = new Date()): string {
  const taken = existingIds instanceof Set ? (existingIds as ReadonlySet<string>) : new Set(existingIds);
  const prefix = generateDatePrefix(date);
  for (let i = 0; i < MAX_DRAWS; i++) {
    const free = firstFree(`${prefix}-${generateHumanSlug()}`, taken);
    if (free) return free;
  }
  const random = crypto.getRandomValues(new Uint32Array(1))[0]!;
  return `${prefix}-${generateHumanSlug()}-${random.toString(16).slice(0, 4)}`;
}

export function parseSessionId(id: string): ParsedSessionId | undefined {
  const match = /^(\d{2})(\d{2})(\d{2})-([a-z]+-[a-z]+)(?:-(\d+))?$/.exec(id);
  if (!match) return undefined;
  const [, year, month, day, slug, suffix] = match;
  return {
    datePrefix: id.slice(0, 6),
    date: new Date(2000 + Number(year), Number(month) - 1, Number(day)),
    slug: slug!,
    ...(suffix !== undefined && { suffix: Number(suffix) }),
  };
}

export function isHumanReadableId(id: string): boolean {
  return parseSessionId(id) !== undefined;
}

/** For ids from outside, before one names a folder. */
export function validateSessionId(sessionId: unknown): asserts sessionId is string {
  if (typeof sessionId !== 'string' || !sessionId) throw new Error('Security Error: Session ID is required');
  if (basename(sessionId) !== sessionId) {
    throw new Error('Security Error: Invalid session ID - path traversal detected');
  }
  if (!/^[\w-]+$/.test(sessionId)) throw new Error('Security Error: Invalid session ID format');
}

/** A safe folder name for any id; an id that `validateSessionId` accepts stays as it is. */
export function sanitizeSessionId(sessionId: string): string {
  return sessionId.replace(/[^\w-]/g, '_') || '_';
}

function firstFree(base: string, taken: ReadonlySet<string>): string | undefined {
  if (!taken.has(base)) return base;
  for (let suffix = 2; suffix <= MAX_SUFFIX; suffix++) {
    if (!taken.has(`${base}-${suffix}`)) return `${base}-${suffix}`;
  }
  return undefined;
}

function draw(words: readonly string[]): string {
  return words[Math.floor(Math.random() * words.length)]!;
}
