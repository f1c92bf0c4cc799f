/*
 * Validates automations with the engine's own schema and matcher checks and returns translated
 * messages. The other two functions wrap findErrors: one for a single matcher in a form, one for a
 * whole config as text.
 */
import { AUTOMATIONS_CONFIG_FILE } from '@velto/shared/automations/constants';
import { runMatcherSemanticValidations } from '@velto/shared/automations/matcher-checks';
import { AutomationsConfigSchema } from '@velto/shared/automations/schema';
import { Findings, schemaErrorToIssues } from '@velto/shared/config/checks/findings';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { messageOf } from '@velto/shared/utils/message-of';

/** The engine leaves out what has an error, so none may be written. */
export function findErrors(config: unknown) {
  // The semantic checks need parsed data, so they run only once the schema fits. A config with
  // schema errors therefore reports those alone, and others may appear after they are mended.
  const parsed = AutomationsConfigSchema.safeParse(config);
  const findings = new Findings(AUTOMATIONS_CONFIG_FILE);
  if (parsed.success) runMatcherSemanticValidations(parsed.data, findings);
  const errors = parsed.success ? findings.result().errors : schemaErrorToIssues(parsed.error, AUTOMATIONS_CONFIG_FILE);
  return errors.map((error) => ({ ...error, message: translateEngineText(error.message, error.said) }));
}

/**
 * Wraps the matcher in a minimal config and returns the first message without its path, which
 * would mean nothing in a form.
 */
export const checkMatcher = (event: string, matcher: object): string | undefined =>
  findErrors({ automations: { [event]: [matcher] } })[0]?.message;

/**
 * Returns undefined when the text is fine. Text that is no JSON makes JSON.parse throw, and that
 * message is returned like any other problem.
 */
export function checkConfigText(text: string): string | undefined {
  try {
    const [error] = findErrors(JSON.parse(text));
    return error && `${error.path}: ${error.message}`;
  } catch (failure) {
    return messageOf(failure);
  }
}
