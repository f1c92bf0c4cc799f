/*
 * Defines zod schemas for single tool arguments; of these, only the session id may be left out.
 */
import { z } from 'zod';

/** Arguments that several tools take. */
export const sessionId = z.string().optional().describe('Session to act on; your own session when left out');
export const sourceSlug = z.string().describe("The source's slug, which is also its folder name under sources/");
export const scriptLanguage = z.enum(['python3', 'node', 'bun']);
