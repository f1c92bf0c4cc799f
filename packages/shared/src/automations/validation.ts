/*
 * Checks automation configurations and reports what it finds as errors and warnings. Parsed
 * content, text and the file on disk each have their own way in, and all of them end in `check`,
 * which applies the schema and then the checks that a schema cannot express. Only the way in
 * through the file goes on to compare the result with the workspace, and only once the text itself
 * is valid.
 */
import { reasonOf, say } from '../i18n/say.ts';
import type { ValidationResult } from '../config/validation-result.ts';
import { Findings, oneError, oneWarning } from '../config/checks/findings.ts';
import { checkFile, checkValue } from '../config/checks/json-file.ts';
import { safeJsonParse } from '../utils/disk/files.ts';
import { AUTOMATIONS_CONFIG_FILE, DEPRECATED_EVENT_ALIASES } from './constants.ts';
import { runMatcherSemanticValidations } from './matcher-checks.ts';
import { resolveAutomationsConfigPath } from './paths.ts';
import { type AutomationsConfig, AutomationsConfigSchema } from './schema.ts';
import { checkAgainstWorkspace, type RawMatcher } from './workspace-checks.ts';

/**
 * `config` is set only when `valid` is true.
 */
interface AutomationsCheck {
  valid: boolean;
  errors: string[];
  config?: AutomationsConfig;
}

/** One error anywhere, and there is no configuration. `sound-part.ts` finds what runs all the same. */
export function validateAutomationsConfig(content: unknown): AutomationsCheck {
  const { result, config } = check(content, AUTOMATIONS_CONFIG_FILE);
  const errors = result.errors.map(({ path, message }) => (path ? `${path}: ${message}` : message));
  // `check` can hand back a configuration along with errors, since it keeps the parsed value
  // before the later checks run. It is left out here, so no caller gets one that failed.
  return result.valid ? { valid: true, errors, config } : { valid: false, errors };
}

/** Checks a text that is about to become the file. */
export function validateAutomationsContent(text: string, fileName = AUTOMATIONS_CONFIG_FILE): ValidationResult {
  let content: unknown;
  try {
    content = safeJsonParse(text);
  } catch (error) {
    // Text that cannot be parsed becomes a single finding instead of an exception, and the schema
    // is not tried.
    return oneError(fileName, say('engine.check.invalidJson', { reason: reasonOf(error) }));
  }
  return check(content, fileName).result;
}

/** Checks the file with knowledge of the workspace's labels, flows and connections. */
export function validateAutomations(workspaceRoot: string): ValidationResult {
  const missing = 'No automations configuration found (no automations configured)';
  return checkFile(resolveAutomationsConfigPath(workspaceRoot), AUTOMATIONS_CONFIG_FILE, {
    missing: () => oneWarning(AUTOMATIONS_CONFIG_FILE, missing),
    content: (text) => {
      const result = validateAutomationsContent(text);
      // The workspace checks below rely on the shape of the matchers, so invalid content stops
      // here with its own errors.
      if (!result.valid) return result;
      const findings = new Findings(AUTOMATIONS_CONFIG_FILE);
      findings.add(result);
      // Parsed again because the result carries findings only. These are the matchers as written,
      // still under the event names used in the file.
      const { automations } = safeJsonParse(text) as { automations?: Record<string, RawMatcher[]> };
      try {
        checkAgainstWorkspace(workspaceRoot, automations ?? {}, findings);
      } catch {
        // What was found until then still helps; the file itself is sound.
      }
      return findings.result();
    },
  });
}

function check(content: unknown, file: string): { result: ValidationResult; config?: AutomationsConfig } {
  let config: AutomationsConfig | undefined;
  const result = checkValue(content, file, AutomationsConfigSchema, (parsed, findings) => {
    config = parsed;
    // `every` is also true for an empty object, so a file without events gets the same warning as
    // one whose events all have empty lists.
    if (Object.values(parsed.automations).every((matchers) => matchers.length === 0)) {
      const suggestion = 'Add automation definitions under event names like SessionStatusChange, LabelAdd, etc.';
      findings.warn('automations', 'No automations configured', suggestion);
    }
    // Looks at the raw content, since parsing has already moved the matchers to the current names
    // and an old one could no longer be seen.
    checkEventNames(content as { automations?: object }, findings);
    runMatcherSemanticValidations(parsed, findings);
  });
  return { result, config };
}

function checkEventNames({ automations = {} }: { automations?: object }, findings: Findings): void {
  for (const [old, current] of Object.entries(DEPRECATED_EVENT_ALIASES)) {
    if (!Object.hasOwn(automations, old)) continue;
    findings.warn(
      `automations.${old}`,
      `Event '${old}' has been renamed to '${current}'. The old name still works but is deprecated.`,
      `Rename '${old}' to '${current}' in your config`,
    );
  }
}
