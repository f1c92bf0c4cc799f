import type { ComponentType } from 'react';
import type { ComponentEntry, EntryFacts, PropDefinition, Props, Surroundings } from './types.ts';

type On = `on${Capitalize<string>}`;
type Args<Handler> = NonNullable<Handler> extends (...args: infer A) => unknown ? A : never;
type Events<P> = {
  [K in keyof P as K extends On ? K : never]: 'log' | ((props: P, ...args: Args<P[K]>) => Partial<P>);
};
type Control<Value> =
  | Value
  | { options: readonly Value[] | Record<string, Value>; value?: Value }
  | { value: Value; min?: number; max?: number; step?: number; placeholder?: string; rows?: number };
/** The field can be left out when nothing in it is required. */
type Field<Name extends string, Value> = object extends Value ? { [K in Name]?: Value } : { [K in Name]: Value };

type EntryOptions<P, C extends keyof P> = EntryFacts & {
  /**
   * The kind of the default gives the control; `options` may go by their labels; the first, or `value`, is the default.
   */
  controls?: { [K in C]: Control<P[K]> };
  variants?: Record<string, Partial<P>>;
  /** What controls and variants are for, by their names. */
  notes?: Record<string, string>;
  /** Sets atoms and answers of the mock before the entry is drawn. */
  seed?: (props: P, surroundings: Surroundings) => void;
} & Field<'sample', NoInfer<Omit<P, C | On>>> &
  Field<'events', Events<P>>;

function define([name, given]: [string, unknown]): PropDefinition {
  const { options, value, ...settings } = (typeof given === 'object' ? given : { value: given }) as {
    options?: unknown[] | Props;
    value?: unknown;
  };
  if (options) {
    const labelled = Array.isArray(options)
      ? options.map((option) => ({ label: String(option), value: option }))
      : Object.entries(options).map(([label, option]) => ({ label, value: option }));
    return { name, control: { type: 'select', options: labelled }, defaultValue: value ?? labelled[0]?.value };
  }
  if (typeof value === 'boolean') return { name, control: { type: 'boolean' }, defaultValue: value };
  if (typeof value === 'string')
    return {
      name,
      control: { type: value.includes('\n') || 'rows' in settings ? 'textarea' : 'string', ...settings },
      defaultValue: value,
    };
  if (typeof value === 'number' || 'min' in settings)
    return { name, control: { type: 'number', ...settings }, defaultValue: value };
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
    notes = {},
    ...facts
  } = options as EntryFacts & Record<string, Props | undefined>;
  const stray = Object.keys(notes).find((name) => !(name in controls || name in variants));
  if (stray) throw new Error(`The note "${stray}" of ${facts.id} names no control and no variant`);
  const described = <Named extends { name: string }>(named: Named) => ({
    ...named,
    description: notes[named.name] as string | undefined,
  });
  return {
    ...facts,
    component: component as ComponentType<Props>,
    props: Object.entries(controls).map(define).map(described),
    variants: Object.entries(variants).map(([name, props]) => described({ name, props: props as Props })),
    sample,
    events: events as ComponentEntry['events'],
  };
}

/** What an entry is drawn with before anything is edited. */
export function startingProps({ props, sample, variants }: ComponentEntry, variant?: string): Props {
  const defaults = Object.fromEntries(props.map(({ name, defaultValue }) => [name, defaultValue]));
  return { ...sample, ...defaults, ...variants.find(({ name }) => name === variant)?.props };
}
