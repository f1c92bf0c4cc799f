import type { Tool } from '@modelcontextprotocol/sdk/types.js';
import { isRecord } from '../utils/is-record.ts';
import { findInvalidProperties } from './property-names.ts';
import { buildProxyToolName, type ProxyToolDef } from './types.ts';

const MAX_DESCRIPTION_LENGTH = 8_000;
const MAX_SCHEMA_LENGTH = 100_000;
const MAX_TOOLS = 500;
const TOOL_NAME = /^[\w./-]{1,128}$/;

type Schema = Tool['inputSchema'];

const recordsIn = (value: unknown) => [value].flat().filter(isRecord);

function choiceOf(schemas: unknown[]): unknown {
  const distinct = new Map(schemas.map((schema) => [JSON.stringify(schema), schema]));
  return distinct.size > 1 ? { anyOf: [...distinct.values()] } : (schemas[0] ?? {});
}

/** Some providers refuse a list that doesn't say what it holds, or says it for each place. */
function describeItems(_key: string, schema: unknown): unknown {
  if (!isRecord(schema) || ![schema.type].flat().includes('array')) return schema;
  const { items = {} } = schema;
  return { ...schema, items: Array.isArray(items) ? choiceOf(items) : items };
}

/**
 * And a condition on all arguments, which mostly tells only which of them go together. Where each member names an action
 * of its own, all of them stay open to the model.
 */
function withoutConditions({ anyOf, oneOf, allOf, not: _not, ...schema }: Schema): Schema {
  const members = [anyOf, oneOf, allOf].flatMap(recordsIn);
  if (members.length === 0) return schema;
  const given = members.flatMap((member) => recordsIn(member.properties).flatMap(Object.entries<unknown>));
  const byName = Map.groupBy(given, ([name]) => name);
  const properties = Array.from(byName, ([name, same]) => [name, choiceOf(same.map(([, property]) => property))]);
  return { ...schema, properties: { ...Object.fromEntries(properties), ...schema.properties } };
}

/** Nothing for a schema that no provider takes. */
function acceptedSchema(schema: Schema): Schema | undefined {
  try {
    const text = JSON.stringify(schema);
    if (text.length > MAX_SCHEMA_LENGTH) return undefined;
    const accepted = withoutConditions(JSON.parse(text, describeItems) as Schema);
    return findInvalidProperties(accepted).some(({ path, key }) => path === key) ? undefined : accepted;
  } catch {
    // Nested deeper than the stack.
    return undefined;
  }
}

/** Every request to the model carries the tools: a single one that its provider refuses would end the whole chat. */
export function selectOfferedTools(listed: Tool[], onRefused: (name: string) => void): Tool[] {
  const offered = new Map<string, Tool>();
  for (const tool of listed) {
    const isWanted = offered.size < MAX_TOOLS && !offered.has(tool.name) && TOOL_NAME.test(tool.name);
    const inputSchema = isWanted ? acceptedSchema(tool.inputSchema) : undefined;
    const description = tool.description?.slice(0, MAX_DESCRIPTION_LENGTH);
    if (inputSchema) offered.set(tool.name, { ...tool, description, inputSchema });
    else onRefused(tool.name.slice(0, 128));
  }
  return [...offered.values()];
}

/**
 * Some servers list their tools in another order each time. For the model's provider that would be another request from
 * its beginning, of which it remembers nothing.
 */
export function keepOrder(tools: Tool[], earlier: Tool[] = []): Tool[] {
  const places = new Map(earlier.map(({ name }, index) => [name, index]));
  const placeOf = ({ name }: Tool) => places.get(name) ?? places.size;
  return tools.toSorted((a, b) => placeOf(a) - placeOf(b));
}

export function toProxyToolDef(slug: string, { name, description, inputSchema }: Tool): ProxyToolDef {
  const { $schema: _dialect, ...schema } = inputSchema;
  return {
    name: buildProxyToolName(slug, name),
    description: description || `Tool from ${slug}`,
    inputSchema: Object.keys(schema).length > 0 ? schema : { type: 'object', properties: {} },
  };
}

/**
 * Whether a server says itself that one of its tools may change something. Where it marks those that only read, the
 * others are none. Its word makes nobody freer, since nothing holds it to that.
 */
export function saysItWrites({ annotations }: Tool, all: readonly Tool[]): boolean {
  const { readOnlyHint = !all.some((tool) => tool.annotations?.readOnlyHint), destructiveHint } = annotations ?? {};
  return !readOnlyHint || destructiveHint === true;
}
