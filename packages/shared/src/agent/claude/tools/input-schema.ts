import { z, type ZodType } from 'zod';
import { isRecord } from '../../../utils/is-record.ts';

interface JsonSchema {
  type?: unknown;
  description?: string;
  enum?: unknown;
  oneOf?: unknown;
  anyOf?: unknown;
  allOf?: unknown;
  properties?: Record<string, unknown>;
  required?: unknown;
  items?: unknown;
  additionalProperties?: unknown;
}

/** A server can send a schema that contains itself. */
export const MAX_SCHEMA_DEPTH = 12;

export function jsonSchemaToInputShape(schema: unknown, depth = 0): Record<string, ZodType> {
  const { properties, required } = (isRecord(schema) ? schema : {}) as JsonSchema;
  const needed = new Set(listOf(required));
  return Object.fromEntries(
    Object.entries(isRecord(properties) ? properties : {}).map(([name, property]) => {
      const value = jsonPropToInputSchema(property, depth);
      return [name, needed.has(name) ? value : value.optional()];
    }),
  );
}

export function jsonPropToInputSchema(property: unknown, depth = 0): ZodType {
  if (!isRecord(property) || depth >= MAX_SCHEMA_DEPTH) return z.unknown();
  const schema = property as JsonSchema;
  const value = fromKeywords(schema, depth) ?? fromType(schema, depth);
  return typeof schema.description === 'string' ? value.describe(schema.description) : value;
}

/** Servers send what they like, and one odd schema must not cost the session every turn. */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function fromKeywords(schema: JsonSchema, depth: number): ZodType | undefined {
  const values = listOf(schema.enum);
  if (values.length > 0) return union(values.map((value) => z.literal(value as string)));
  const choices = listOf(schema.oneOf ?? schema.anyOf);
  if (choices.length > 0) return union(choices.map((choice) => jsonPropToInputSchema(choice, depth + 1)));
  const members = listOf(schema.allOf);
  return members.length > 0 ? merged(members, schema.description, depth) : undefined;
}

const union = (members: ZodType[]): ZodType => (members.length === 1 ? (members[0] as ZodType) : z.union(members));

function merged(members: unknown[], description: string | undefined, depth: number): ZodType {
  const schemas = members.filter(isRecord) as JsonSchema[];
  const properties = Object.assign({}, ...schemas.map((schema) => schema.properties ?? {})) as Record<string, unknown>;
  if (Object.keys(properties).length === 0) return jsonPropToInputSchema(members[0], depth + 1);
  const required = schemas.flatMap((schema) => listOf(schema.required));
  return jsonPropToInputSchema({ type: 'object', properties, required, description }, depth);
}

function fromType(schema: JsonSchema, depth: number): ZodType {
  switch (schema.type) {
    case 'string':
      return z.string();
    case 'number':
    case 'integer':
      return z.number();
    case 'boolean':
      return z.boolean();
    case 'array':
      return z.array(schema.items === undefined ? z.unknown() : jsonPropToInputSchema(schema.items, depth + 1));
    case 'object': {
      if (!isRecord(schema.properties)) return z.record(z.string(), z.unknown());
      const shape = jsonSchemaToInputShape(schema, depth + 1);
      return schema.additionalProperties === false ? z.object(shape) : z.looseObject(shape);
    }
    default:
      return z.unknown();
  }
}
