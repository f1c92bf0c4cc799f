/*
 * Supplies three lists of session rows: for a search, for projects and for a small screen. One
 * factory fills in the common fields and turns an age in minutes into a time, so the tables read
 * as ages. Times are fixed when the module loads. Each list runs from the most recent session to
 * the oldest.
 */
import type { Session } from '../../../shared/types.ts';
import { PLAYGROUND_WORKSPACE } from './workspace.ts';

/**
 * Both units are in minutes, as minutesAgo expects, so DAY is 1440.
 */
const HOUR = 60;
const DAY = 24 * HOUR;
const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;

/**
 * The extra fields are spread last and so win over the defaults. Rows carry no messages although
 * messageCount says 2; a view that needs the text of a chat should use sessions.ts.
 */
const row = (id: string, name: string, sessionStatus: string, age: number, more?: Partial<Session>): Session => ({
  id,
  name,
  sessionStatus,
  workspaceId: PLAYGROUND_WORKSPACE.id,
  workspaceName: PLAYGROUND_WORKSPACE.name,
  lastMessageAt: minutesAgo(age),
  messages: [],
  messageCount: 2,
  isProcessing: false,
  ...more,
});

export const SEARCHED_SESSIONS = [
  row('session-1', 'Fix authentication bug in login flow', 'in-progress', 5, { isFlagged: true, hasUnread: true }),
  row('session-2', 'Implement search functionality', 'todo', 30, {
    isFlagged: true,
    labels: ['feature', 'priority::high'],
  }),
  row('session-3', 'Review pull request #42', 'done', HOUR, { isFlagged: true, isProcessing: true }),
  row('session-4', 'Debug API response handling', 'todo', 2 * HOUR, { isFlagged: true }),
];

/**
 * The last two rows have no projectId, which covers sessions outside a project. The ids s1 to s7
 * also occur in sampleSessions under other names, so don't mix the two lists in one lookup.
 */
export const PROJECT_SESSIONS = [
  row('s1', 'Plan the spring campaign', 'in-progress', 6, { projectId: 'p-marketing', labels: ['design'] }),
  row('s2', 'Draft the newsletter', 'todo', 25, { projectId: 'p-marketing' }),
  row('s3', 'Speed up the build', 'todo', HOUR, { projectId: 'p-engineering', labels: ['feature'] }),
  row('s4', 'Fix the sign-in loop', 'in-progress', 90, { projectId: 'p-engineering', labels: ['bug'] }),
  row('s5', 'Sum up the interviews', 'done', 3 * HOUR, { projectId: 'p-research' }),
  row('s6', 'Plan the offsite', 'todo', 4 * HOUR),
  row('s7', 'Order stickers', 'todo', 22 * HOUR),
];

/**
 * Ages cross the day boundary on purpose of variety: DAY + 30 is 1470 minutes, just over a day.
 * The archived row was archived 7 days ago, one day after its last message.
 */
export const MOBILE_SESSIONS = [
  row('mobile-s-1', 'Fix the mobile header overlap', 'in-progress', 4, {
    isFlagged: true,
    hasUnread: true,
    isProcessing: true,
    labels: ['bug', 'priority::1'],
  }),
  row('mobile-s-2', 'Bottom sheet for mobile filters', 'todo', 35, { labels: ['feature', 'design'] }),
  row('mobile-s-3', 'Plan the offline mode', 'needs-review', 2 * HOUR, { hasUnread: true, lastMessageRole: 'plan' }),
  row('mobile-s-4', 'Swipe to archive', 'in-progress', 5 * HOUR, { labels: ['feature'] }),
  row('mobile-s-5', 'Larger touch targets', 'todo', DAY + 30, { labels: ['design'] }),
  row('mobile-s-6', 'Safe areas on notched phones', 'done', DAY + 3 * HOUR, { isFlagged: true }),
  row('mobile-s-7', 'Keyboard covers the input', 'needs-review', 2 * DAY, { labels: ['bug'] }),
  row('mobile-s-8', 'A dark splash screen', 'todo', 3 * DAY, { labels: ['design', 'feature'] }),
  row('mobile-s-9', 'Drop the old tablet layout', 'done', 8 * DAY, {
    isArchived: true,
    archivedAt: minutesAgo(7 * DAY),
  }),
  row('mobile-s-10', 'Measure the first paint', 'done', 14 * DAY),
];
