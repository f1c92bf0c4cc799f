import type { CSSProperties, ReactNode } from 'react';

export const LONGEST_PART = 5000;
/** Ends between two lines or words where it can. */
const PART = /[^]{0,4999}(?:\n|$)|[^]{0,4999}\s|[^]{5000}/gu;
const LINE_HEIGHT = 20;
const LINE_LENGTH = 100;

export const cutIntoParts = (text: string): string[] =>
  text.length <= LONGEST_PART ? [text] : (text.match(PART)?.filter(Boolean) ?? []);

/** For a part that stands on lines of its own: the browser lays it out only near the view. */
export function inViewOnly(part: string): CSSProperties {
  const lines = Math.max(part.split('\n').length - 1, part.length / LINE_LENGTH);
  return { contentVisibility: 'auto', containIntrinsicHeight: `auto ${Math.ceil(lines * LINE_HEIGHT)}px` };
}

interface LongTextProps {
  children: string;
  /** Plain, unless this says otherwise. */
  draw?: (part: string, index: number) => ReactNode;
}

/** Text of any length, in parts: a browser's time for one paragraph can grow with the square of its length. */
export function LongText({ children: text, draw = (part) => part }: LongTextProps) {
  const parts = cutIntoParts(text);
  if (parts.length === 1) return draw(text, 0);
  return parts.map((part, index) => (
    <span key={index} className="block" style={inViewOnly(part)}>
      {draw(part, index)}
    </span>
  ));
}
