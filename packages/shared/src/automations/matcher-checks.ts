/*
 * Looks for mistakes in an automations configuration that already has the right form, such as
 * patterns that do not compile, impossible times or actions that cannot take effect. One walk
 * visits each matcher of each event and passes it to small checks, which add errors and warnings
 * to the shared `findings` under a path that points into the file. Nothing is returned, and the
 * configuration is left unchanged. A finding does not end the walk, so one run reports the
 * problems of all matchers. Conditions are followed recursively down to a fixed depth.
 */
import { Cron } from 'croner';
import { reasonOf, say } from '../i18n/say.ts';
import type { Findings } from '../config/checks/findings.ts';
import { isAction } from './action-schema.ts';
import type { AutomationCondition, StateCondition, TimeCondition } from './condition-schema.ts';
import { CONDITION_DEPTH_WARNING_THRESHOLD, MAX_CONDITION_DEPTH_EXCLUSIVE } from './constants.ts';
import type { AutomationMatcher, AutomationsConfig } from './schema.ts';

const MAX_PATTERN_LENGTH = 500;

/** Expressions of these forms can keep a matcher busy for years. They are looked for in the text of the expression. */
const BACKTRACKING_FORMS = [/\([^)]*[+*][^)]*\)[+*{]/, /(?:\.\*){2}|(?:\.\+){2}/, /\([^)]*\|[^)]*\)[+*{]/];

const TRANSITION_EVENTS = new Set(['PermissionModeChange', 'SessionStatusChange']);

/** What is wrong although the file has the right form. */
export function runMatcherSemanticValidations({ automations }: AutomationsConfig, findings: Findings): void {
  for (const [event, matchers] of Object.entries(automations)) {
    for (const [index, matcher] of matchers.entries()) {
      // The first matcher under "SchedulerTick" gets the path `automations.SchedulerTick[0]`,
      // which the checks below extend by the field they complain about.
      const path = `automations.${event}[${index}]`;
      checkReach(matcher, event, path, findings);
      if (matcher.matcher) checkPattern(matcher.matcher, `${path}.matcher`, findings);
      checkSchedule(matcher, path, findings);
      checkActions(matcher, event, path, findings);
      if (matcher.cron && event !== 'SchedulerTick') {
        const message = 'Cron expressions are only used for SchedulerTick events';
        const suggestion = 'Move this automation to the SchedulerTick event or use matcher instead';
        findings.warn(`${path}.cron`, message, suggestion);
      }
      if (matcher.conditions) validateConditionsArray(matcher.conditions, `${path}.conditions`, event, findings);
    }
  }
}

function checkReach({ permissionMode, matcher }: AutomationMatcher, event: string, path: string, findings: Findings) {
  if (permissionMode === 'allow-all') {
    findings.warn(
      `${path}.permissionMode`,
      'permissionMode "allow-all" bypasses all security checks — use with caution',
      'Consider using "safe" or "ask" permission mode instead',
    );
  }
  // An empty matcher counts as none.
  if (event === 'ExternalEvent' && !matcher) {
    findings.warn(
      path,
      'This runs on every delivery from every external trigger',
      'Add a matcher such as "^github/issues\\.opened$" to name what it responds to',
    );
  }
}

/**
 * Reports one problem at most: each step returns after its finding. The length comes first, so the
 * later steps work on no more than 500 characters.
 */
function checkPattern(pattern: string, path: string, findings: Findings): void {
  if (pattern.length > MAX_PATTERN_LENGTH) {
    const message = say('engine.check.patternTooLong', { found: pattern.length, max: MAX_PATTERN_LENGTH });
    return findings.error(path, message, 'Simplify the regex pattern or split into multiple matchers');
  }
  try {
    // Built only to see whether it throws; the result is not used.
    new RegExp(pattern);
  } catch (error) {
    const suggestion = 'Fix the regex pattern or remove the matcher to match all events';
    return findings.error(path, say('engine.invalidPattern', { reason: reasonOf(error) }), suggestion);
  }
  // The first form catches "(a+)+", the second ".*.*", the third "(a|b)+". As only the text is
  // looked at, "(push|pull)+" is refused too, while "a.*b.*" passes because its wildcards do not
  // touch.
  if (!BACKTRACKING_FORMS.some((form) => form.test(pattern))) return;
  findings.error(
    path,
    say('engine.check.patternTooSlow'),
    'Avoid nested quantifiers like (a+)+, (.*)+, (.+)*, ([a-z]+)+, and repeated alternation like (a|a)+',
  );
}

function checkSchedule({ cron, timezone }: AutomationMatcher, path: string, findings: Findings): void {
  try {
    // `paused` keeps the job from being scheduled, so this only parses the expression and throws
    // when it is malformed. The mode admits five fields, hence none for seconds.
    if (cron) new Cron(cron, { mode: '5-part', paused: true });
  } catch (error) {
    const suggestion = 'Use standard 5-field cron format: minute hour day-of-month month day-of-week';
    findings.error(`${path}.cron`, say('engine.invalidCron', { reason: reasonOf(error) }), suggestion);
  }
  if (timezone && !isTimezone(timezone)) {
    const suggestion = 'Use IANA timezone format like "Europe/Budapest" or "America/New_York"';
    findings.error(`${path}.timezone`, say('engine.check.invalidTimezone', { zone: timezone }), suggestion);
  }
}

function checkActions({ actions }: AutomationMatcher, event: string, path: string, findings: Findings): void {
  for (const [index, action] of actions.entries()) {
    // `index` comes from the whole list, so skipped actions do not shift the positions in the
    // paths.
    if (!isAction(action, 'webhook') || !action.url.includes('$')) continue;
    findings.warn(
      `${path}.actions[${index}].url`,
      'Webhook URL contains variable templates — will be validated at runtime after expansion',
      'Ensure the referenced VELTO_WH_* variables are set in your shell profile',
    );
  }
  for (const [index, action] of actions.entries()) {
    // Outside `PreToolUse`, each deny action gets a warning of its own, even when other actions
    // stand beside it.
    if (event === 'PreToolUse' || !isAction(action, 'deny')) continue;
    findings.warn(
      `${path}.actions[${index}]`,
      `A deny action on "${event}" has nothing to stop — only PreToolUse is asked before a tool runs`,
      'Move this automation to PreToolUse, or use a prompt or webhook action here',
    );
  }
}

/**
 * `depth` is 0 for the list that belongs to the matcher, and each and, or or not around a list
 * adds 1. Outside callers leave it out.
 */
export function validateConditionsArray(
  conditions: readonly AutomationCondition[],
  basePath: string,
  event: string,
  findings: Findings,
  depth = 0,
): void {
  // Depths 5 to 7 bring a warning only. Depth 8 brings this warning and the error below.
  if (depth > CONDITION_DEPTH_WARNING_THRESHOLD) {
    findings.warn(basePath, `Condition nesting depth ${depth} — consider simplifying`);
  }
  if (depth >= MAX_CONDITION_DEPTH_EXCLUSIVE) {
    findings.error(basePath, say('engine.check.conditionsTooDeep', { max: MAX_CONDITION_DEPTH_EXCLUSIVE }));
    // Stops the descent, so conditions below this level are not checked, while siblings of the
    // branches above still are.
    return;
  }
  for (const [index, condition] of conditions.entries()) {
    const path = `${basePath}[${index}]`;
    if (condition.condition === 'time') validateTimeCondition(condition, path, findings);
    else if (condition.condition === 'state') validateStateCondition(condition, path, event, findings);
    else validateConditionsArray(condition.conditions, `${path}.conditions`, event, findings, depth + 1);
  }
}

export function validateTimeCondition(condition: TimeCondition, path: string, findings: Findings): void {
  for (const side of ['after', 'before'] as const) {
    const value = condition[side];
    // The schema has only made sure of two digits on each side. Here "23:59" passes and "24:00"
    // does not. The two sides are not compared, so after "22:00" with before "06:00" raises
    // nothing.
    if (value && !/^(?:[01]\d|2[0-3]):[0-5]\d$/.test(value)) {
      findings.error(`${path}.${side}`, say('engine.check.invalidTime', { time: value }));
    }
  }
  const { timezone } = condition;
  if (timezone && !isTimezone(timezone)) findings.error(`${path}.timezone`, `Invalid timezone: "${timezone}"`);
}

export function validateStateCondition(
  condition: StateCondition,
  path: string,
  event: string,
  findings: Findings,
): void {
  // Looks for the keys, so `from: null` counts as a transition check as well. On other events it
  // brings a warning and not an error.
  if (!('from' in condition || 'to' in condition) || TRANSITION_EVENTS.has(event)) return;
  findings.warn(
    path,
    `from/to transition checks are typically used with PermissionModeChange or SessionStatusChange events, not ${event}`,
  );
}

function isTimezone(timezone: string): boolean {
  try {
    // The constructor throws a RangeError for a zone that the runtime does not know, so the answer
    // depends on the runtime's own zone data.
    new Intl.DateTimeFormat('en', { timeZone: timezone });
    return true;
  } catch {
    return false;
  }
}
