import type { ComponentType } from 'react';
import type { ComponentEntry, EntryFacts, PropDefinition, Props, Surroundings } from './types.ts';

type On = `on${Capitalize<string>}`;
type Args<Handler> = NonNullable<Handler> extends (...args: infer A) => unknown ? A : never;
type Events<P> = {
  [K in keyof P as K extends On ? K : never]: 'log' | ((props: P, ...args: Args<P[K]>) => Partial<P>);
};
type Control<Value> =
  | Value
  | { options: readonly Value[] }
  | { value: Value; min?: number; max?: number; step?: number };
/** The field can be left out when nothing in it is required. */
type Field<Name extends string, Value> = object extends Value ? { [K in Name]?: Value } : { [K in Name]: Value };

type EntryOptions<P, C extends keyof P> = EntryFacts & {
  /** The kind of the default gives the control; of `options`, the first is the default. */
  controls?: { [K in C]: Control<P[K]> };
  variants?: Record<string, Partial<P>>;
  /** Sets atoms and answers of the mock before the entry is drawn. */
  seed?: (props: P, surroundings: Surroundings) => void;
} & Field<'sample', NoInfer<Omit<P, C | On>>> &
  Field<'events', Events<P>>;

function define([name, given]: [string, unknown]): PropDefinition {
  if (typeof given === 'boolean') return { name, control: { type: 'boolean' }, defaultValue: given };
  if (typeof given === 'number') return { name, control: { type: 'number' }, defaultValue: given };
  if (typeof given === 'string')
    return { name, control: { type: given.includes('\n') ? 'textarea' : 'string' }, defaultValue: given };
  const { options, value, ...bounds } = given as { options?: unknown[]; value?: unknown };
  if (options) return { name, control: { type: 'select', options }, defaultValue: options[0] };
  if (typeof value === 'number') return { name, control: { type: 'number', ...bounds }, defaultValue: value };
  throw new Error(`No control can edit "${name}": it belongs into the sample`);
}

/**
 * Makes an entry of a component's own properties, so that one that is missing or renamed doesn't compile. `sample`
 * holds those that no control edits; `events` answer with the properties that they change.
 */
export function entry<P extends object, C extends keyof P = never>(
  component: ComponentType<P>,
  options: EntryOptions<NoInfer<P>, C>,
): ComponentEntry {
  const {
    controls = {},
    variants = {},
    sample = {},
    events = {},
    ...facts
  } = options as EntryFacts & Record<string, Props | undefined>;
  return {
    ...facts,
    component: component as ComponentType<Props>,
    props: Object.entries(controls).map(define),
    variants: Object.entries(variants).map(([name, props]) => ({ name, props: props as Props })),
    sample,
    events: events as ComponentEntry['events'],
  };
}

/** What an entry is drawn with before anything is edited. */
export function startingProps({ props, sample, variants }: ComponentEntry, variant?: string): Props {
  const defaults = Object.fromEntries(props.map(({ name, defaultValue }) => [name, defaultValue]));
  return { ...sample, ...defaults, ...variants.find(({ name }) => name === variant)?.props };
}
