/*
 * Holds ready-made automations as plain data, which the default catalog takes over as they are.
 * Each entry joins what a user reads when choosing (name, tagline, category, icon) with what makes
 * it work: an event, a matcher that narrows the event down, and the actions to take. Nothing is
 * evaluated here. The `$VELTO_…` names are ordinary text to TypeScript, even between backticks,
 * because no brace follows the dollar sign; written as `${…}` there, they would be evaluated when
 * the module loads.
 */
import type { AutomationCatalogEntry } from '../types.ts';

/**
 * Scheduled entries match by cron: `0 8 * * 1-5` is 8:00 from Monday to Friday, `0 16 * * 5` is
 * Friday at 16:00. The tagline says the same in words, so change both together. The others match
 * by regular expression, and the anchors matter: `^urgent(::|$)` takes `urgent` and `urgent::high`
 * but not `urgently`, and the brackets in `^(WebSearch|WebFetch)$` make both anchors hold for both
 * names. A label listed beside a matcher draws a warning from the workspace check where the
 * workspace has no such label.
 */
export const CATALOG_AUTOMATIONS: AutomationCatalogEntry[] = [
  {
    id: 'morning-briefing',
    name: 'Morning briefing',
    tagline: 'Every weekday at 8:00, what needs you today',
    category: 'Daily work',
    icon: '☀️',
    event: 'SchedulerTick',
    matcher: { cron: '0 8 * * 1-5', labels: ['briefing'] },
    actions: [
      {
        type: 'prompt',
        prompt: `Write my briefing for today, $VELTO_LOCAL_DATE.

Look through the sources of this workspace that you can read (calendar, mail, issues, repositories) and tell me:
1. what is fixed today, with times;
2. what is due or waits for an answer from me, the most urgent first;
3. what changed since yesterday that I should know.

At most fifteen lines. Name the source of each point. If a source can't be read, say so in one line at the end.`,
      },
    ],
  },
  {
    id: 'weekly-review',
    name: 'Weekly review',
    tagline: 'Every Friday at 16:00, a look back and a plan',
    category: 'Daily work',
    icon: '🗓️',
    event: 'SchedulerTick',
    matcher: { cron: '0 16 * * 5', labels: ['review'] },
    actions: [
      {
        type: 'prompt',
        prompt: `Review my week, which ends today, $VELTO_LOCAL_DATE.

From the sources and files of this workspace, list what was finished, what was begun and not finished, and what was planned and not touched. Then propose the three things that matter most next week, each with its first small step. Be honest about what slipped; leave out praise.`,
      },
    ],
  },
  {
    id: 'triage-urgent',
    name: 'Triage what is urgent',
    tagline: 'When a chat gets the label "urgent", collect the facts at once',
    category: 'Sessions',
    icon: '🚨',
    event: 'LabelAdd',
    matcher: { matcher: '^urgent(::|$)', labels: ['triage'] },
    actions: [
      {
        type: 'prompt',
        prompt: `The session "$VELTO_SESSION_NAME" was just marked urgent. Prepare for whoever takes it over: what is known, what is affected, what changed shortly before, and which two or three checks would narrow it down fastest. Read only; change nothing.`,
      },
    ],
  },
  {
    id: 'review-before-done',
    name: 'Second pair of eyes',
    tagline: 'When a chat moves to "Needs review", a fresh agent checks the work',
    category: 'Sessions',
    icon: '🔍',
    event: 'SessionStatusChange',
    matcher: { matcher: '^needs-review$', labels: ['review'] },
    actions: [
      {
        type: 'prompt',
        prompt: `The session "$VELTO_SESSION_NAME" asks for a review. Look at the uncommitted and latest changes of the working directory as someone who did not write them. Report faults that would hurt users first, each with file, line and a way to show it; then what is missing in tests. If you find nothing, say what you checked. Change nothing.`,
      },
    ],
  },
  {
    id: 'announce-done',
    name: 'Tell my team when it is done',
    tagline: 'Posts to a chat webhook when a chat moves to "Done"',
    category: 'Notifications',
    icon: '📣',
    event: 'SessionStatusChange',
    matcher: { matcher: '^done$' },
    actions: [
      {
        type: 'webhook',
        // The address is a secret, so it stays in the environment and out of the file.
        url: '$VELTO_WH_CHAT_URL',
        bodyFormat: 'json',
        body: { text: 'Done: $VELTO_SESSION_NAME' },
      },
    ],
  },
  {
    id: 'no-web-search',
    name: 'Keep agents off the web',
    tagline: 'Refuses web searches and page fetches in every chat',
    category: 'Guard rails',
    icon: '🛡️',
    event: 'PreToolUse',
    matcher: { matcher: '^(WebSearch|WebFetch)$' },
    actions: [
      {
        type: 'deny',
        reason: 'This workspace works offline. Use the files and sources of the workspace, or ask the user.',
      },
    ],
  },
];
