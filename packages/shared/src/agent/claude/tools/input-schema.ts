import { isRecord } from '../../../utils/is-record.ts';

type Schema = Record<string, unknown>;

/** Servers send what they like, and one odd schema must not cost the session every turn. */
const listOf = (value: unknown): Schema[] => (Array.isArray(value) ? value.filter(isRecord) : []);
const namesIn = ({ required }: Schema): unknown[] => (Array.isArray(required) ? required : []);

/** A whole schema may be a mere reference into its own definitions. */
function resolved(schema: Schema, root: Schema): Schema {
  let found = schema;
  for (const seen = new Set<unknown>(); typeof found.$ref === 'string' && !seen.has(found.$ref);) {
    seen.add(found.$ref);
    const steps = found.$ref.replace(/^#\/?/, '').split('/').filter(Boolean);
    const names = steps.map((step) => decodeURIComponent(step).replaceAll('~1', '/').replaceAll('~0', '~'));
    const target = names.reduce<unknown>((part, name) => (isRecord(part) ? part[name] : undefined), root);
    if (!isRecord(target)) break;
    const { $ref: _followed, ...besides } = found;
    found = { ...target, ...besides };
  }
  return found;
}

/**
 * What a source says of a tool's arguments, as the model gets it. The API takes any schema within, but at the top only
 * an object: choices there become one object that allows each of them, and the source itself refuses what doesn't fit.
 */
export function toInputSchema(given: unknown): Schema & { type: 'object' } {
  if (!isRecord(given)) return { type: 'object' };
  const { allOf, anyOf, oneOf, $ref: _unresolved, ...rest } = resolved(given, given);
  const all = listOf(allOf).map((member) => resolved(member, given));
  const choices = [...listOf(anyOf), ...listOf(oneOf)].map((member) => resolved(member, given));
  if (all.length + choices.length === 0) return { ...rest, type: 'object' };
  const members = [...choices, ...all, rest];
  const properties = Object.assign({}, ...members.map((member) => member.properties)) as Schema;
  const inEach =
    choices.length > 0
      ? namesIn(choices[0]!).filter((name) => choices.every((one) => namesIn(one).includes(name)))
      : [];
  const required = [...new Set([...namesIn(rest), ...all.flatMap(namesIn), ...inEach])];
  return { ...rest, type: 'object', properties, ...(required.length > 0 && { required }) };
}
