import { AUTOMATIONS_CONFIG_FILE } from '@velto/shared/automations/constants';
import { runMatcherSemanticValidations } from '@velto/shared/automations/matcher-checks';
import { AutomationsConfigSchema } from '@velto/shared/automations/schema';
import { Findings, schemaErrorToIssues } from '@velto/shared/config/checks/findings';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { messageOf } from '@velto/shared/utils/message-of';

/** The engine refuses the whole file for one error, so none may be written. */
function findError(config: unknown) {
  const parsed = AutomationsConfigSchema.safeParse(config);
  if (!parsed.success) return schemaErrorToIssues(parsed.error, AUTOMATIONS_CONFIG_FILE)[0];
  const findings = new Findings(AUTOMATIONS_CONFIG_FILE);
  runMatcherSemanticValidations(parsed.data, findings);
  return findings.result().errors[0];
}

export function checkMatcher(event: string, matcher: object): string | undefined {
  const error = findError({ automations: { [event]: [matcher] } });
  return error && translateEngineText(error.message);
}

export function checkConfigText(text: string): string | undefined {
  try {
    const error = findError(JSON.parse(text));
    return error && `${error.path}: ${translateEngineText(error.message)}`;
  } catch (failure) {
    return messageOf(failure);
  }
}
