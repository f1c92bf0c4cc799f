/*
 * Layout shells for the demos, used as an entry's `wrapper` or directly in a preview; they hold no
 * state and only place their children.
 */
import type { ReactNode } from 'react';

type Children = { children: ReactNode };

/** A form's width, for what would otherwise fill the stage or shrink to nothing. */
export const Column = ({ children }: Children) => <div className="flex w-80 max-w-full flex-col gap-3">{children}</div>;

export const Row = ({ children }: Children) => <div className="flex flex-wrap items-center gap-2">{children}</div>;

/**
 * The fixed height and hidden overflow give a list a bounded area, so long content has to scroll
 * inside it and cannot stretch the stage.
 */
export const Box = ({ children }: Children) => (
  <div className="border-line-strong flex h-80 w-96 max-w-full flex-col overflow-hidden rounded-lg border">
    {children}
  </div>
);

export const ListFrame = ({ children }: Children) => (
  <div className="border-line-strong flex h-120 w-80 max-w-full flex-col overflow-hidden rounded-lg border">
    {children}
  </div>
);

export const ChatColumn = ({ children }: Children) => (
  <div className="mx-auto w-[760px] max-w-full p-8">{children}</div>
);
