/*
 * Shows the icons of the app: some glyphs with a choice of size and colour classes, the whole
 * glyph module in one row, and the application and connection icons. Classes come from a fixed
 * list, and the variants pick from the same strings. The glyphs are imported as a namespace, which
 * lets one entry walk through the module while others name a single glyph.
 */
import * as glyphs from '../../../components/ui/display/glyphs.tsx';
import { VeltoAppIcon } from '../../../components/ui/display/app-icon.tsx';
import { ConnectionIcon } from '../../../components/ui/display/connection-icon.tsx';
import { entry } from '../../registry/entry.ts';
import { SAMPLE_CONNECTION } from '../../samples/workspace.ts';
import { Row } from '../frames.tsx';

const category = 'Icons';
/** Only classes that stand in a source exist in the page, so they can't be typed. */
const CLASSES = [
  'h-4 w-4',
  'h-5 w-5',
  'h-6 w-6',
  'h-8 w-8',
  'h-10 w-10',
  'h-5 w-5 text-muted',
  'h-5 w-5 text-foreground',
];
/**
 * Serves both rounded glyphs as their 'Large' variant; the string must also stand in CLASSES to be
 * offered by the control.
 */
const LARGE = { className: 'h-8 w-8' };

/**
 * Draws the exports of the glyph module by enumeration, so a new glyph appears here by itself.
 * This requires that the module exports nothing but components that accept className.
 */
const AllGlyphs = () => Object.entries(glyphs).map(([name, Glyph]) => <Glyph key={name} className="size-8" />);

/**
 * An empty variant such as 'Medium' overrides nothing and leaves the control's own value, here
 * 'h-6 w-6'. The two rounded glyphs state their props as type arguments, which narrows them to
 * className.
 */
export const entries = [
  entry(glyphs.VeltoAgentsSymbol, {
    id: 'velto-agents-symbol',
    name: 'VeltoAgentsSymbol',
    category,
    description: 'Velto three-dot symbol (cyan / purple / lavender)',
    controls: { className: { options: CLASSES, value: 'h-6 w-6' } },
    variants: { Small: { className: 'h-4 w-4' }, Medium: {}, Large: { className: 'h-10 w-10' } },
  }),
  entry<{ className?: string }, 'className'>(glyphs.PanelLeftRounded, {
    id: 'panel-left-rounded',
    name: 'PanelLeftRounded',
    category,
    description: 'Sidebar toggle icon with rounded corners',
    controls: { className: { options: CLASSES, value: 'h-5 w-5' } },
    variants: { Default: {}, Large: LARGE, Muted: { className: 'h-5 w-5 text-muted' } },
  }),
  entry<{ className?: string }, 'className'>(glyphs.SquarePenRounded, {
    id: 'square-pen-rounded',
    name: 'SquarePenRounded',
    category,
    description: 'New chat/compose icon with rounded corners',
    controls: { className: { options: CLASSES, value: 'h-5 w-5' } },
    variants: { Default: {}, Large: LARGE, Primary: { className: 'h-5 w-5 text-foreground' } },
  }),
  entry(AllGlyphs, { id: 'glyphs', name: 'All glyphs', category, description: 'The glyphs of our own', wrapper: Row }),
  entry(VeltoAppIcon, {
    id: 'app-icon',
    name: 'VeltoAppIcon',
    category,
    description: 'The icon of the application',
    controls: { size: 64 },
  }),
  entry(ConnectionIcon, {
    id: 'connection-icon',
    name: 'ConnectionIcon',
    category,
    description: 'The mark of a connection’s provider',
    controls: { size: 16, showTooltip: true },
    sample: { connection: SAMPLE_CONNECTION },
    variants: { 'Unknown provider': { connection: { name: 'Own server' } } },
  }),
];
