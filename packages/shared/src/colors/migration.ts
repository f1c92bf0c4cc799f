import type { EntityColor } from './types.ts';

const TAILWIND_TO_ENTITY_COLOR: Readonly<Record<string, EntityColor>> = {
  'text-accent': 'accent',
  'text-info': 'info',
  'text-success': 'success',
  'text-error': 'destructive',
  'text-destructive': 'destructive',
  'text-foreground': 'foreground',
  // "info" is the amber of the design; there is no system colour for warnings.
  'text-warning': 'info',
};

/** Turns a colour of older files into an `EntityColor`; undefined when there is nothing to change. */
export function migrateColorValue(oldColor: unknown): { migrated: EntityColor; changed: true } | undefined {
  const migrated = typeof oldColor === 'string' ? migrateText(oldColor) : undefined;
  return migrated && { migrated, changed: true };
}

/** Migrates the colours of a label tree in place; true when one changed. */
export function migrateLabelColors(config: { labels: ColoredNode[] }): boolean {
  return migrateNodes(config.labels);
}

interface ColoredNode {
  color?: unknown;
  children?: ColoredNode[];
}

export function migrateNodes(nodes: ColoredNode[]): boolean {
  let changed = false;
  for (const node of nodes) {
    const result = migrateColorValue(node.color);
    if (result) node.color = result.migrated;
    const childrenChanged = node.children ? migrateNodes(node.children) : false;
    changed ||= result !== undefined || childrenChanged;
  }
  return changed;
}

function migrateText(color: string): EntityColor | undefined {
  if (Object.hasOwn(TAILWIND_TO_ENTITY_COLOR, color)) return TAILWIND_TO_ENTITY_COLOR[color];
  const opacity = /^text-foreground\/(\d+)$/.exec(color)?.[1];
  if (opacity) return `foreground/${Math.min(Number(opacity), 100)}`;
  return /^#(?:[0-9a-f]{6}|[0-9a-f]{8})$/i.test(color) ? { light: color } : undefined;
}
