/*
 * Moves a flow between its YAML text and a checked spec. Reading yields a validation rather than
 * throwing for bad YAML, while saving refuses an invalid flow with an error. Both directions pass
 * through the same validation.
 */
import { readYaml, writeYaml } from '../tasks/yaml.ts';
import { removeRecord } from '../workspaces/records.ts';
import { flowFolders } from './folders.ts';
import { FLOW_FILE, FlowSpecSchema, type FlowSpec } from './spec.ts';
import { validateFlowInput, type FlowValidateOptions, type FlowValidation } from './validation.ts';

export const serializeFlowYaml = (spec: FlowSpec): string => writeYaml(FlowSpecSchema.parse(spec));

export function parseFlowFile(text: string, options?: FlowValidateOptions): FlowValidation {
  const reading = readYaml(text);
  if (reading.ok) return validateFlowInput(reading.value, options);
  // Findings name a place in the file; without a usable line number the whole document is meant.
  const path = reading.line ? `line ${reading.line}` : 'root';
  return { valid: false, errors: [{ file: FLOW_FILE, path, message: reading.error, severity: 'error' }], warnings: [] };
}

/**
 * Undefined means there was no text to read, which differs from a flow that was read and found
 * invalid.
 */
export function loadFlowSpec(root: string, slug: string, options?: FlowValidateOptions): FlowValidation | undefined {
  const text = flowFolders.readSpec(root, slug);
  return text === undefined ? undefined : parseFlowFile(text, options);
}

/** Every save is a new revision. */
export function saveFlowSpec(root: string, given: FlowSpec): FlowSpec {
  // Checked before anything is written, so a refused save leaves the stored flow as it was.
  // Revision 4 is saved as 5, and one without a revision as 1. Warnings alone don't stop it.
  const { valid, spec, errors } = validateFlowInput({ ...given, revision: (given.revision ?? 0) + 1 });
  if (!valid || !spec) {
    throw new Error(`Refusing to save invalid flow "${given.id}": ${errors.map(({ message }) => message).join('; ')}`);
  }
  flowFolders.writeSpec(root, spec.id, serializeFlowYaml(spec));
  return spec;
}

/** With all its runs. False when there is no such flow. */
export const deleteFlow = (root: string, slug: string): boolean => removeRecord(root, 'flow', slug);
