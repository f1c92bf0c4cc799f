/*
 * Turns loosely typed values into the types a flow declares, for the params at its start and the
 * outputs at its end. Both go through one routine that fetches a raw value for each declared
 * field, coerces it and gathers the problems. The callers decide where a value comes from and how
 * a lack is worded. The result is all or nothing: a single problem means no values are returned.
 */
import { type EngineText, say } from '../i18n/say.ts';
import { ownValue, stringifyValue, valueOfRef, type Values } from '../tasks/refs.ts';
import { tryParseJson } from '../utils/try-parse-json.ts';
import type { PARAM_TYPES } from '../tasks/spec.ts';
import { canonicalizeRefs, extractFlowRefs, interpolateFlowRefs, toTaskContext, type FlowRefContext } from './refs.ts';
import type { FlowOutput } from './spec.ts';

export type FlowValueType = (typeof PARAM_TYPES)[number];
export type Coercion = { ok: true; value: unknown } | { ok: false; error: EngineText };

/**
 * Looked up with trimmed, lower-case text, so " Yes " is true. "1" isn't listed and is refused.
 */
const BOOLEANS = new Map([
  ['true', true],
  ['yes', true],
  ['false', false],
  ['no', false],
]);

const accept = (value: unknown): Coercion => ({ ok: true, value });
const refuse = (error: EngineText): Coercion => ({ ok: false, error });

/**
 * Shortens a value for an error message: 50 characters of JSON become the first 40 and an
 * ellipsis. Undefined must not get here, since JSON.stringify gives no text for it; coerceToType
 * returns before that.
 */
function describe(value: unknown): string {
  const text = JSON.stringify(value);
  return text.length > 40 ? `${text.slice(0, 40)}…` : text;
}

/** Whether a value may be missing is for the caller to say. */
export function coerceToType(value: unknown, type: FlowValueType, choices: readonly string[] = []): Coercion {
  if (value === undefined || value === null) return accept(value);
  // Empty for anything but a string, so the number and boolean cases refuse an object or a list
  // instead of converting it.
  const text = typeof value === 'string' ? value.trim() : '';
  switch (type) {
    case 'string':
    case 'text':
      return accept(stringifyValue(value));
    case 'number':
      if (typeof value === 'number')
        return Number.isFinite(value) ? accept(value) : refuse(say('engine.expectedNumber', { value: String(value) }));
      // Blank text is refused first, because Number('') is 0. " 12 " gives 12 and "1e3" gives
      // 1000.
      return text && Number.isFinite(Number(text))
        ? accept(Number(text))
        : refuse(say('engine.expectedNumber', { value: describe(value) }));
    case 'boolean': {
      const flag = typeof value === 'boolean' ? value : BOOLEANS.get(text.toLowerCase());
      return flag === undefined
        ? refuse(say('engine.check.expectedBoolean', { value: describe(value) }))
        : accept(flag);
    }
    case 'enum': {
      // An enum without choices can accept nothing, so the message speaks of the declaration and
      // not of the value.
      if (choices.length === 0) return refuse(say('engine.check.noChoices'));
      const choice = stringifyValue(value);
      return choices.includes(choice)
        ? accept(choice)
        : refuse(say('engine.check.expectedChoice', { choices: choices.join(', '), value: choice }));
    }
    case 'json': {
      // A string is read as JSON, so "5" becomes the number 5. Other values are taken as already
      // parsed.
      const parsed = typeof value === 'string' ? tryParseJson(value) : value;
      return parsed === undefined ? refuse(say('engine.expectedJson')) : accept(parsed);
    }
  }
}

interface Declared {
  name: string;
  /** Without one the value is taken as it is. */
  type?: FlowValueType;
  required?: boolean;
  enum?: string[];
}

/** Gives each declared name its typed value. `lack` says that a required one has none. */
export function typeValues<Field extends Declared>(
  fields: readonly Field[],
  valueOf: (field: Field) => unknown,
  lack: (field: Field, value: null | undefined) => EngineText,
): { values: Values; problems: EngineText[] } {
  const entries: [string, unknown][] = [];
  const problems: EngineText[] = [];
  for (const field of fields) {
    const raw = valueOf(field);
    if (raw === undefined || raw === null) {
      // An optional field without a value is skipped, and its name is then absent from the result
      // rather than set to undefined. The raw value goes along so that the message can tell null
      // from undefined.
      if (field.required) problems.push(lack(field, raw));
      continue;
    }
    const typed = field.type ? coerceToType(raw, field.type, field.enum) : accept(raw);
    if (typed.ok) entries.push([field.name, typed.value]);
    else problems.push(say('engine.values.wrong', { name: field.name, problem: typed.error }));
  }
  return { values: Object.fromEntries(entries), problems };
}

const UNKNOWN_PARAM = { flow: 'engine.values.unknownFlowParam', task: 'engine.values.unknownTaskParam' } as const;

export function resolveParams(
  { params = [] }: { params?: readonly (Declared & { default?: unknown })[] },
  provided?: Values | null,
  owner: keyof typeof UNKNOWN_PARAM = 'flow',
): { ok: true; params: Values } | { ok: false; error: string } {
  const given = provided ?? {};
  const { values, problems } = typeValues(
    params,
    (param) => ownValue(given, param.name) ?? param.default,
    ({ name }) => say('engine.values.required', { name }),
  );
  // A name that isn't declared is a problem, so a misspelt param is reported and not ignored.
  for (const name of Object.keys(given)) {
    if (!params.some((param) => param.name === name)) problems.push(say(UNKNOWN_PARAM[owner], { name }));
  }
  return problems.length > 0 ? { ok: false, error: problems.join('; ') } : { ok: true, params: values };
}

/** A reference on its own keeps the type of its value; with anything around it, it gives a text. */
export function resolveOutputValue(from: string, context: FlowRefContext): unknown {
  const [ref] = extractFlowRefs(from);
  // With a step value of 3, the lone reference gives the number 3 and "Total: " before it gives
  // the text "Total: 3". The text is trimmed and canonicalized first, so that spaces around a lone
  // reference don't count.
  const isAlone = ref?.raw === canonicalizeRefs(from.trim());
  return isAlone ? valueOfRef(ref, toTaskContext(context)) : interpolateFlowRefs(from, context);
}

export function resolveOutputs(
  declared: readonly FlowOutput[],
  context: FlowRefContext,
): { ok: true; outputs: Values } | { ok: false; failure: EngineText } {
  const { values, problems } = typeValues(
    declared,
    ({ from }) => resolveOutputValue(from, context),
    ({ name, from }) => say('engine.values.requiredFrom', { name, ref: from }),
  );
  if (problems.length === 0) return { ok: true, outputs: values };
  return { ok: false, failure: say('engine.runs.resultIncomplete', { problems }) };
}
