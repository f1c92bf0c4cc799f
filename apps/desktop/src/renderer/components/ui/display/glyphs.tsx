/*
 * Holds the app's own line symbols, drawn to take the colour of the text around them. `glyph`
 * turns a drawing into a component with shared svg defaults, which a symbol and then its user can
 * override. The constants below are pieces that several drawings share. `VeltoAgentsSymbol` stands
 * apart, as it has fixed colours.
 */
import type { ComponentProps, ReactNode } from 'react';

type GlyphProps = ComponentProps<'svg'>;

/** What the caller passes wins over every default. */
function glyph(drawing: ReactNode, defaults: GlyphProps = {}) {
  // `glyph` must be called at module level, as below: a call during a render would make a new
  // component type each time, and React would mount it anew.
  return function Glyph(props: GlyphProps) {
    return (
      <svg
        aria-hidden
        width={24}
        height={24}
        viewBox="0 0 24 24"
        fill="none"
        stroke="currentColor"
        strokeWidth={2}
        strokeLinecap="round"
        strokeLinejoin="round"
        {...defaults}
        {...props}
      >
        {drawing}
      </svg>
    );
  };
}

/**
 * Used both on single shapes and as the defaults of a whole symbol. It switches off the stroke
 * that shapes inherit from the svg.
 */
const FILLED = { fill: 'currentColor', stroke: 'none' };
/**
 * Draws in the background colour, so that a line on a filled shape looks cut out of it.
 */
const CUT_OUT = { stroke: 'var(--background, white)', fill: 'none' };
/**
 * An unfinished path string: each panel symbol appends its dividing line to the closed frame.
 */
const FRAME = 'M3.5 11.5c0-6.7 1.3-8 8-8h1c6.7 0 8 1.3 8 8v1c0 6.7-1.3 8-8 8h-1c-6.7 0-8-1.3-8-8z';
const RING = <circle cx={12} cy={12} r={9} />;
const DISC = <circle cx={12} cy={12} r={10} {...FILLED} />;

export const PanelLeftRounded = glyph(<path d={`${FRAME}M9 4v16`} />, { strokeWidth: 1.5 });
export const PanelRightRounded = glyph(<path d={`${FRAME}M15 4q1 8 0 16`} />, { strokeWidth: 1.5 });
export const SquarePenRounded = glyph(
  <path d="M12 3H7a4 4 0 0 0-4 4v10a4 4 0 0 0 4 4h10a4 4 0 0 0 4-4v-5M18 3a2.1 2.1 0 0 1 3 3l-9 9-4 1 1-4z" />,
);
/**
 * Drawn on a larger grid, so the stroke is wider too: 24 px over a height of 170 makes 12 units
 * about 1.7 px, close to the 2 px of the others.
 */
export const McpIcon = glyph(
  <path d="M26 96l62-62a22 22 0 0 1 31 31l-47 47M119 65a22 22 0 0 1 31 31l-56 56a8 8 0 0 0 0 11l12 12M104 50L57 96a22 22 0 0 0 31 31l47-46" />,
  { viewBox: '18 22 150 170', strokeWidth: 12 },
);
/**
 * The even-odd rule leaves the two inner ovals open, so whatever lies behind shows through.
 */
export const DiscordIcon = glyph(
  <path
    fillRule="evenodd"
    d="M8.6 4 4 5.4C1.7 9 .7 13 1 17.4L6.5 20l1.2-2q4.3 1.4 8.6 0l1.2 2 5.5-2.6c.3-4.4-.7-8.4-3-12L15.4 4l-.6 1.2q-2.8-.4-5.6 0zM8.4 10.5a2 2.2 0 1 0 .01 0zm7.2 0a2 2.2 0 1 0 .01 0z"
  />,
  FILLED,
);

/**
 * The ring is about 56.5 units round and a dash with its gap takes 7, so eight fit almost evenly.
 */
export const CircleDashed = glyph(RING, { strokeDasharray: '4 3' });
export const CircleEye = glyph(
  <>
    {RING}
    <circle cx={12} cy={12} r={3} {...FILLED} />
  </>,
);
/**
 * The arc runs from the top to the bottom by the left, which fills the left half.
 */
export const CircleProgress = glyph(
  <>
    {RING}
    <path d="M12 3a9 9 0 0 0 0 18z" {...FILLED} />
  </>,
);
export const CircleCheckFilled = glyph(
  <>
    {DISC}
    <path d="M8 12l3 3 5-5" {...CUT_OUT} />
  </>,
);
export const CircleXFilled = glyph(
  <>
    {DISC}
    <path d="M9 9l6 6M15 9l-6 6" {...CUT_OUT} />
  </>,
);
/**
 * The filled disc covers the corner of the sheet, and the clock hands are cut out of it. Drawn
 * earlier, it would lie under the outline.
 */
export const CalendarClock = glyph(
  <>
    <rect x={3} y={4} width={14} height={16} rx={2} />
    <path d="M7 2v4M13 2v4M3 9h14" />
    <circle cx={18} cy={17} r={4} {...FILLED} />
    <path d="M18 15v2l1 1" strokeWidth={1.5} {...CUT_OUT} />
  </>,
);
export const FilterLines = glyph(<path d="M4 6h16M6 12h12M9 18h6" />);

/** The same colours in every theme. */
export const VeltoAgentsSymbol = ({ className }: { className?: string }) => (
  <svg aria-hidden viewBox="0 0 64 64" className={className}>
    <circle cx={17} cy={32} r={5} fill="#5ec2f7" />
    <circle cx={32} cy={32} r={5} fill="#7c6eff" />
    <circle cx={47} cy={32} r={5} fill="#b48cff" />
  </svg>
);
