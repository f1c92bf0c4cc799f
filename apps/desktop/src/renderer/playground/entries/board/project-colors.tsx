/*
 * Previews a per-project color on session rows by grouping mock tasks under their projects and
 * wrapping every row in a styled div. Clicking a swatch stores an override in the preview's state,
 * which wins over the project's own color and reaches the rows as a prop. The chosen variant then
 * decides how that color is drawn. Nothing is persisted, so the overrides are gone once the
 * preview unmounts.
 */
import { useState } from 'react';
import { tint } from '../../../components/app-shell/kanban/chips/chips.tsx';
import { SessionItem } from '../../../components/app-shell/session-list/rows/SessionItem.tsx';
import { PROJECT_COLOR_PALETTE } from '../../../lib/theme/project-colors.ts';
import { entry } from '../../registry/entry.ts';
import { mockProjects, mockTasks } from '../../samples/board.ts';
import { PLAYGROUND_WORKSPACE } from '../../samples/workspace.ts';
import { Column } from '../frames.tsx';

type ColorVariant = 'stripe' | 'tint' | 'both' | 'none';

function Rows({ projectId, color, variant }: { projectId?: string; color?: string; variant: ColorVariant }) {
  // With no color there is no style at all, whatever the variant. With `#ff0000` and 'stripe' only
  // the shadow is set, to `inset 3px 0 #ff0000`; an inset shadow takes up no layout width, so rows
  // keep their place when the variant changes.
  const style = color
    ? {
        background: ['tint', 'both'].includes(variant) ? tint(color, 6) : undefined,
        boxShadow: ['stripe', 'both'].includes(variant) ? `inset 3px 0 ${color}` : undefined,
      }
    : undefined;
  // Strict equality lets the section without a `projectId` pick exactly those tasks whose own
  // `projectId` is undefined.
  return mockTasks
    .filter((task) => task.projectId === projectId)
    .map(({ id, title, statusId, lastMessageAt }) => (
      <div key={id} style={style}>
        <SessionItem
          isSelected={false}
          session={{ id, name: title, sessionStatus: statusId, lastMessageAt, workspaceId: PLAYGROUND_WORKSPACE.id }}
        />
      </div>
    ));
}

function ProjectColorsPreview({ variant }: { variant: ColorVariant }) {
  // Holds picked colors only, keyed by project id; a project that is missing here falls back to
  // its sample color through `??`.
  const [colors, setColors] = useState<Record<string, string>>({});
  return (
    <>
      {mockProjects.map(({ id, name, color }) => (
        <section key={id}>
          <div className="mb-1 flex items-center gap-1">
            <h3 className="text-muted flex-1">{name}</h3>
            {PROJECT_COLOR_PALETTE.map((hex) => (
              <button
                key={hex}
                type="button"
                title={hex}
                className="size-4 rounded-full"
                style={{ background: hex }}
                onClick={() => setColors({ ...colors, [id]: hex })}
              />
            ))}
          </div>
          <Rows projectId={id} color={colors[id] ?? color} variant={variant} />
        </section>
      ))}
      <section>
        <h3 className="text-muted">No project</h3>
        <Rows variant={variant} />
      </section>
    </>
  );
}

export const entries = [
  entry(ProjectColorsPreview, {
    id: 'project-colors-prototype',
    name: 'Project Colors → Session Tint',
    category: 'Session List',
    wrapper: Column,
    description:
      'Prototype: projects get a color and bound sessions inherit it visually in the real SessionList. Pick a variant to compare visual treatments.',
    controls: { variant: { options: ['stripe', 'tint', 'both', 'none'] } },
    variants: {
      'Left stripe': { variant: 'stripe' },
      'Row tint': { variant: 'tint' },
      'Stripe + tint': { variant: 'both' },
      'No color': { variant: 'none' },
    },
  }),
];
