/*
 * Shows sessions grouped by project, with each project's colour carried over to its rows as a
 * stripe, a tint, both or neither. ProjectColorsPreview owns the project list, the collapsed
 * groups and the selected session. ProjectColorEditor hands a changed list back up, and the next
 * render passes the new colours down through ColoredRowWrapper. Nothing is saved, so a remount
 * brings back the initial colours.
 */
import { FolderKanban } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { tint } from '../../../components/kanban/chips/chips.tsx';
import { SessionItem } from '../../../components/session-list/rows/SessionItem.tsx';
import { GroupHeader } from '../../../components/ui/entity/group-header.tsx';
import { PROJECT_COLOR_PALETTE } from '../../../lib/theme/project-colors.ts';
import { useToggledIds } from '../../../lib/toggled.ts';
import { entry } from '../../registry/entry.ts';
import { PROJECT_SESSIONS } from '../../samples/session-rows.ts';

/**
 * 'both' switches on stripe and tint together, and 'none' matches neither, which leaves the plain
 * row for comparison.
 */
type ColorVariant = 'stripe' | 'tint' | 'both' | 'none';

const INITIAL_PROJECTS = [
  { id: 'p-marketing', name: 'Marketing', color: '#ec4899' },
  { id: 'p-engineering', name: 'Engineering', color: '#6366f1' },
  { id: 'p-research', name: 'Research', color: '#10b981' },
];
/**
 * Stands in for a project in the group list and collects the sessions without a projectId. Its
 * colour is undefined, so its rows stay plain in every variant. The id must differ from those of
 * the real projects, or the two groups would share sessions, React key and collapsed state.
 */
const NO_PROJECT = { id: '__none__', name: 'No project', color: undefined };
const CARD = 'border-line-strong rounded-lg border';

/**
 * Taken from the initial list, so color is a required string here. That keeps NO_PROJECT out of
 * the editor, which calls color.toLowerCase().
 */
type Projects = typeof INITIAL_PROJECTS;

/**
 * Keeps no state of its own. Each change goes to onChange as a whole new list, in which only the
 * recoloured project is a new object and the order stays as it was. A swatch counts as pressed
 * when its hex equals the colour in lower case, so palette entries have to be lower case to match,
 * and a custom colour outside the palette leaves every swatch unpressed.
 */
function ProjectColorEditor({ projects, onChange }: { projects: Projects; onChange: (projects: Projects) => void }) {
  const recolor = (id: string, color: string) =>
    onChange(projects.map((project) => (project.id === id ? { ...project, color } : project)));
  return (
    <section className={`${CARD} flex flex-col gap-2 p-3`}>
      <h3 className="text-faint text-xs font-medium">Projects</h3>
      {projects.map(({ id, name, color }) => (
        <div key={id} className="flex items-center gap-2">
          <FolderKanban className="text-muted size-3.5 shrink-0" />
          <span className="w-28 truncate">{name}</span>
          {PROJECT_COLOR_PALETTE.map((hex) => (
            <button
              key={hex}
              type="button"
              aria-label={`Set ${name} color to ${hex}`}
              aria-pressed={hex === color.toLowerCase()}
              className="ring-line hover:ring-line-focus aria-pressed:outline-foreground size-4 shrink-0 rounded-full ring-1 outline-offset-1 aria-pressed:outline-2"
              style={{ background: hex }}
              onClick={() => recolor(id, hex)}
            />
          ))}
          <input
            type="color"
            aria-label={`Custom color for ${name}`}
            className="ml-auto size-6"
            value={color}
            onChange={({ target }) => recolor(id, target.value)}
          />
        </div>
      ))}
    </section>
  );
}

/**
 * Adds the colour around a row without touching the row itself. The outer box is positioned so
 * that the stripe can be placed against its left edge. The stripe comes after the children, which
 * paints it over the row's own background, and it ignores the pointer so that a press there still
 * reaches the session.
 */
function ColoredRowWrapper({
  color,
  variant,
  children,
}: {
  /**
   * Without a colour neither treatment is drawn, whatever the variant.
   */
  color?: string;
  variant: ColorVariant;
  children: ReactNode;
}) {
  // For 'stripe' this is true only when asked about 'stripe'; for 'both' it is true for either
  // question; for 'none' it is false for both.
  const shows = (treatment: ColorVariant) => variant === treatment || variant === 'both';
  return (
    <div className="relative" style={{ background: color && shows('tint') ? tint(color, 6) : undefined }}>
      {children}
      {color && shows('stripe') && (
        <div
          className="pointer-events-none absolute inset-y-1.5 left-0 w-[3px] rounded-r-xs"
          style={{ background: color }}
        />
      )}
    </div>
  );
}

function ProjectColorsPreview({ variant }: { variant: ColorVariant }) {
  const [projects, setProjects] = useState(INITIAL_PROJECTS);
  // Holds group keys, that is project ids, so a group stays collapsed while its project is
  // recoloured.
  const [collapsed, toggle] = useToggledIds();
  // One id for the whole list, so selecting a session in one group deselects the one in another.
  // Collapsing a group does not clear it, and the row is selected again when the group opens.
  const [selectedId, setSelectedId] = useState('s1');
  return (
    <div className="flex w-full max-w-md flex-col gap-3">
      <ProjectColorEditor projects={projects} onChange={setProjects} />
      <section className={`${CARD} pb-2`}>
        <h3 className="border-line border-b px-4 py-2 font-semibold">All Sessions</h3>
        {[...projects, NO_PROJECT].map(({ id: key, name: label, color }) => {
          // The default sends sessions with an undefined projectId to the last group. A session
          // whose projectId names none of the listed projects matches no key and is not drawn. A
          // project without sessions still gets its header, with a count of 0.
          const items = PROJECT_SESSIONS.filter(({ projectId = NO_PROJECT.id }) => projectId === key);
          const isCollapsed = collapsed.has(key);
          return (
            <div key={key}>
              <GroupHeader
                group={{ key, label, items, collapsible: true, collapsedCount: items.length }}
                isCollapsed={isCollapsed}
                onToggle={() => toggle(key)}
              />
              {!isCollapsed &&
                items.map((session) => (
                  <ColoredRowWrapper key={session.id} color={color} variant={variant}>
                    <SessionItem
                      session={session}
                      isSelected={session.id === selectedId}
                      onMouseDown={() => setSelectedId(session.id)}
                    />
                  </ColoredRowWrapper>
                ))}
            </div>
          );
        })}
      </section>
    </div>
  );
}

/**
 * The keys of notes are of two sorts: 'variant' is the name of the control, while the others
 * repeat the names under variants. Those differ in part from the option labels in controls, such
 * as 'Row tint' beside 'Row background tint', so renaming a variant means renaming its note too.
 */
export const entries = [
  entry(ProjectColorsPreview, {
    id: 'project-colors-prototype',
    name: 'Project Colors → Session Tint',
    category: 'Session List',
    description:
      'Prototype: projects get a color and bound sessions inherit it visually in the real SessionList. Pick a variant to compare visual treatments.',
    controls: {
      variant: {
        options: {
          'Left stripe': 'stripe',
          'Row background tint': 'tint',
          'Stripe + tint': 'both',
          'No color (baseline)': 'none',
        },
      },
    },
    variants: {
      'Left stripe': { variant: 'stripe' },
      'Row tint': { variant: 'tint' },
      'Stripe + tint': { variant: 'both' },
      'No color': { variant: 'none' },
    },
    notes: {
      variant: 'Visual treatment for sessions belonging to a colored project',
      'Left stripe': '3px colored stripe on the row leading edge',
      'Row tint': 'Row background tinted at ~6% alpha with the project color',
      'Stripe + tint': 'Both stripe and tint combined',
      'No color': 'Disable project coloring entirely (baseline)',
    },
  }),
];
