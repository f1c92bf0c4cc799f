/*
 * Derives the name sets, the lookup map and the filtered lists of session tools from the one table
 * SESSION_TOOL_DEFS. The sets and maps are built once on import, while the functions filter anew
 * on each call. Both list functions below go through getSessionToolDefs, so a rule added there
 * reaches them too.
 */
import { z } from 'zod';
import { SESSION_TOOL_DEFS, type SessionToolDef, type SessionToolName } from './tool-table.ts';

const namesOf = (keep: (definition: SessionToolDef) => boolean): ReadonlySet<string> =>
  new Set(SESSION_TOOL_DEFS.filter(keep).map(({ name }) => name));

export const SESSION_TOOL_NAMES = namesOf(() => true);
export const SESSION_BACKEND_TOOL_NAMES = namesOf(({ executionMode }) => executionMode === 'backend');
export const SESSION_REGISTRY_TOOL_NAMES = namesOf(({ executionMode }) => executionMode === 'registry');
export const SESSION_SAFE_ALLOWED_TOOL_NAMES = namesOf(({ safeMode }) => safeMode === 'allow');
export const SESSION_SAFE_BLOCKED_TOOL_NAMES = namesOf(({ safeMode }) => safeMode === 'block');
export const SESSION_TOOL_REGISTRY: ReadonlyMap<string, SessionToolDef> = new Map(
  SESSION_TOOL_DEFS.map((definition) => [definition.name, definition]),
);

/** What a block of the canvas may use. */
export const AIR_BLOCK_TOOLS = namesOf(({ isForBlocks }) => isForBlocks === true);
export const TOOL_DESCRIPTIONS = Object.fromEntries(
  SESSION_TOOL_DEFS.map(({ name, description }) => [name, description]),
) as Record<SessionToolName, string>;

interface ToolSelection {
  includeDeveloperFeedback?: boolean;
  /** "air-block" keeps only the tools of a canvas block. */
  profile?: string;
}

/**
 * A default also replaces an explicit undefined, so getToolDefsAsJsonSchema can pass its option on
 * unset and still get the feedback tool. A profile other than "air-block" filters nothing.
 */
export const getSessionToolDefs = ({
  includeDeveloperFeedback = true,
  profile,
}: ToolSelection = {}): SessionToolDef[] =>
  SESSION_TOOL_DEFS.filter(
    ({ name }) =>
      (includeDeveloperFeedback || name !== 'send_developer_feedback') &&
      (profile !== 'air-block' || AIR_BLOCK_TOOLS.has(name)),
  );

interface JsonToolDef {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
}

export function getToolDefsAsJsonSchema({
  prefix = '',
  includeDeveloperFeedback,
}: { prefix?: string; includeDeveloperFeedback?: boolean } = {}): JsonToolDef[] {
  return getSessionToolDefs({ includeDeveloperFeedback }).map(({ name, description, inputSchema }) => {
    // Inlining repeats a shared part where it is used instead of pointing to a definition. Input
    // mode describes what a caller sends, so a field with a default isn't required.
    const schema = z.toJSONSchema(inputSchema, { reused: 'inline', io: 'input' });
    // Taken off the outermost object only; nested objects keep theirs.
    const { $schema: _schema, additionalProperties: _additional, ...rest } = schema;
    return { name: prefix + name, description, inputSchema: rest };
  });
}

/**
 * The prefix comes last, because the filters compare bare names.
 */
export const getSessionSafeAllowedToolNames = ({
  prefix = '',
  ...selection
}: ToolSelection & { prefix?: string } = {}): Set<string> =>
  new Set(
    getSessionToolDefs(selection)
      .filter(({ safeMode }) => safeMode === 'allow')
      .map(({ name }) => prefix + name),
  );
