/*
 * Checks the application's `config.json` and `preferences.json`. Each file is tested for
 * existence, then passed through its schema, with further checks in a callback for what the schema
 * isn't asked to report. Those checks add to the shared `findings` and return nothing.
 */
import { existsSync } from 'node:fs';
import type { z } from 'zod';
import { isValidProviderAuthCombination } from '../llm/llm-connections.ts';
import { CONFIG_FILE, PREFERENCES_FILE } from '../paths.ts';
import { StoredConfigSchema } from '../schemas/app-config.ts';
import { UserPreferencesSchema } from '../schemas/preferences.ts';
import type { ValidationResult } from '../validation-result.ts';
import { type Findings, oneError, oneWarning } from '../checks/findings.ts';
import { checkJsonFile, checkValue } from '../checks/json-file.ts';

type Config = z.infer<typeof StoredConfigSchema>;

export function validateConfig(): ValidationResult {
  const file = 'config.json';
  // Tested first, so that a missing file gets advice about setup. Missing preferences only warn,
  // since defaults serve in their place.
  if (!existsSync(CONFIG_FILE)) {
    return oneError(file, 'Config file does not exist', 'Run setup to create initial configuration');
  }
  return checkJsonFile(CONFIG_FILE, file, (value) =>
    checkValue(value, file, StoredConfigSchema, (config, findings) => {
      checkActiveWorkspace(config, findings);
      checkConnections(config, findings);
    }),
  );
}

export function validatePreferences(): ValidationResult {
  const file = 'preferences.json';
  if (!existsSync(PREFERENCES_FILE)) {
    return oneWarning(file, 'Preferences file does not exist (using defaults)');
  }
  return checkJsonFile(PREFERENCES_FILE, file, (value) =>
    checkValue(value, file, UserPreferencesSchema, ({ name, timezone }, findings) => {
      // An empty name warns just like an absent one. Neither this nor the time zone is an error.
      if (!name) findings.warn('name', 'User name is not set', 'Setting a name helps personalize agent responses');
      if (!timezone) {
        findings.warn('timezone', 'Timezone is not set', 'Setting timezone helps with date/time formatting');
      }
    }),
  );
}

function checkActiveWorkspace({ workspaces, activeWorkspaceId }: Config, findings: Findings): void {
  // Having no active workspace is allowed, and with an empty list the id isn't compared at all.
  if (!activeWorkspaceId || workspaces.length === 0) return;
  if (workspaces.some(({ id }) => id === activeWorkspaceId)) return;
  findings.error(
    'activeWorkspaceId',
    `Active workspace ID '${activeWorkspaceId}' does not exist in workspaces array`,
    'Set activeWorkspaceId to an existing workspace ID or null',
  );
}

function checkConnections({ llmConnections, defaultLlmConnection }: Config, findings: Findings): void {
  // Without a list of connections, the default connection isn't checked either.
  if (!llmConnections) return;
  // Serves twice: it finds duplicates during the loop, and afterwards it holds every slug that the
  // default may name.
  const seen = new Set<string>();
  for (const [index, { slug, providerType, authType }] of llmConnections.entries()) {
    const path = `llmConnections[${index}]`;
    if (seen.has(slug)) {
      // The error lands on the later entry: for the slugs a, b, a it is at
      // `llmConnections[2].slug`, and the first "a" isn't reported.
      findings.error(`${path}.slug`, `Duplicate connection slug '${slug}'`, 'Each connection must have a unique slug');
    }
    seen.add(slug);
    // Only a warning, unlike a duplicate slug, which is an error.
    if (!isValidProviderAuthCombination(providerType, authType)) {
      const message = `Invalid provider/auth combination: providerType='${providerType}' with authType='${authType}'`;
      findings.warn(path, message, 'Check supported auth types for this provider');
    }
  }
  // Has to follow the loop, because the default may be the last connection in the list.
  if (defaultLlmConnection && !seen.has(defaultLlmConnection)) {
    findings.warn(
      'defaultLlmConnection',
      `Default LLM connection '${defaultLlmConnection}' does not exist in llmConnections array`,
      'Set defaultLlmConnection to an existing connection slug',
    );
  }
}
