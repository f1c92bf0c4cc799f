/*
 * Draws Markdown as nested sections that fold at their headings. `CollapsibleSections` cuts the
 * text at its outermost headings, and each `Section` hands its own text back to it, until a text
 * without headings is simply drawn.
 */
import { ChevronRight } from 'lucide-react';
import { createContext, useContext, useState, type ReactNode } from 'react';
import { findHeadings } from './headings.ts';

/** The headings of the sections that are closed. */
const ClosedContext = createContext<Set<string> | undefined>(undefined);

/** Remembers which sections are closed, also while their text is not drawn. */
export function CollapsibleMarkdownProvider({ children }: { children: ReactNode }) {
  // Changed in place without a redraw: `details` opens and closes by itself, and the set is read
  // when a section is drawn again.
  const [closed] = useState(() => new Set<string>());
  return <ClosedContext value={closed}>{children}</ClosedContext>;
}

interface SectionsProps {
  text: string;
  draw: (text: string) => ReactNode;
}

function Section({ heading, text, draw }: SectionsProps & { heading: string }) {
  const closed = useContext(ClosedContext);
  return (
    <details
      open={!closed?.has(heading)}
      className="mt-4 first:mt-0"
      onToggle={({ currentTarget }) => (currentTarget.open ? closed?.delete(heading) : closed?.add(heading))}
    >
      <summary className="mb-2 flex cursor-pointer items-center gap-1">
        <ChevronRight className="text-faint size-4 shrink-0 [details[open]>summary>&]:rotate-90" />
        {draw(heading)}
      </summary>
      <CollapsibleSections text={text} draw={draw} />
    </details>
  );
}

/** A section reaches from its heading to the next one that is not below it. */
export function CollapsibleSections({ text, draw }: SectionsProps) {
  const lines = text.split('\n');
  // Kept are the headings with no higher one before them. Of the levels 2, 3, 1, 2 these are the
  // first 2 and the 1; the others are left to the sections they fall in.
  const starts = findHeadings(text)
    .filter(({ level }, index, all) => all.slice(0, index).every((earlier) => earlier.level >= level))
    .map(({ line }) => line - 1);
  // Without headings `starts[0]` is undefined, and the lead is the whole text.
  const lead = lines.slice(0, starts[0]).join('\n');
  return (
    <>
      {lead.trim() && draw(lead)}
      {starts.map((start, index) => (
        <Section
          key={index}
          heading={lines[start]!}
          text={lines.slice(start + 1, starts[index + 1]).join('\n')}
          draw={draw}
        />
      ))}
    </>
  );
}
