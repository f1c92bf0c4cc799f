/*
 * Supplies the status list a workspace starts with and the markup of the built-in icons. The list
 * is built from a small table: a row's position becomes its order, and the required ids decide
 * which rows are fixed. The icons are keyed by status id apart from that list, so "in-progress"
 * has an icon although no default status bears that id.
 */
import type { StatusCategory, StatusConfig, WorkspaceStatusConfig } from './types.ts';

/** Sessions without a status count as "todo", and the inbox needs a way to close them. */
export const REQUIRED_FIXED_STATUS_IDS = ['todo', 'done', 'cancelled'] as const;

const DEFAULT_STATUSES: [id: string, label: string, category: StatusCategory][] = [
  ['backlog', 'Backlog', 'open'],
  ['todo', 'Todo', 'open'],
  ['needs-review', 'Needs Review', 'open'],
  ['done', 'Done', 'closed'],
  ['cancelled', 'Cancelled', 'closed'],
];

/**
 * Builds new objects at each call, so a caller may change the result in place without altering the
 * defaults.
 */
export function getDefaultStatusConfig(): WorkspaceStatusConfig {
  const statuses = DEFAULT_STATUSES.map(([id, label, category], order): StatusConfig => {
    const isFixed = (REQUIRED_FIXED_STATUS_IDS as readonly string[]).includes(id);
    return { id, label, category, isFixed, isDefault: !isFixed, order };
  });
  return { version: 1, statuses, defaultStatusId: 'todo' };
}

const CIRCLE = '<circle cx="12" cy="12" r="9"/>';
const DISC = '<circle cx="12" cy="12" r="10" fill="currentColor"/>';

const outline = (body: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="24" height="24" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${body}</svg>\n`;
/**
 * The mark is white instead of the current colour, or it would vanish on the disc.
 */
const filled = (mark: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="24" height="24" viewBox="0 0 24 24" fill="none">${DISC}<path d="${mark}" stroke="#fff" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"/></svg>\n`;

/** Drawn in the current colour, so that the status's colour tints them. */
export const DEFAULT_ICON_SVGS: Readonly<Record<string, string>> = {
  backlog: outline('<circle cx="12" cy="12" r="9" stroke-dasharray="6 5"/>'),
  todo: outline(CIRCLE),
  'in-progress': outline(`${CIRCLE}<path d="M12 3a9 9 0 0 0 0 18z" fill="currentColor" stroke="none"/>`),
  'needs-review': outline(`${CIRCLE}<circle cx="12" cy="12" r="3" fill="currentColor" stroke="none"/>`),
  done: filled('M8 12l3 3 5-5'),
  cancelled: filled('M9 9l6 6M15 9l-6 6'),
};
