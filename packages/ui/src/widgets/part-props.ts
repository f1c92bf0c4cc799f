import type { ComponentProps, JSXElementConstructor, ReactElement } from 'react';

/** The properties of a library part, with a class that is plain text so that it can be merged with ours. */
export type PartProps<Part extends JSXElementConstructor<never>> = Omit<
  Part extends JSXElementConstructor<infer Props> ? Props : ComponentProps<'div'>,
  'className'
> & { className?: string };

/** A trigger draws no element of its own: its one child is the button. */
export type TriggerElement = ReactElement<Record<string, unknown>>;

export type Side = 'top' | 'right' | 'bottom' | 'left';
export type Align = 'start' | 'center' | 'end';
