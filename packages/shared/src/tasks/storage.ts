/*
 * Reads and writes task specs and the JSON files of their runs, on top of the folder layout in
 * `SpecFolders`. Loading runs the full validation and returns its findings, while saving checks
 * the structure and throws.
 */
import type { NodeOutput } from './refs.ts';
import type { TaskRunLogEntry } from './run-log.ts';
import { SpecFolders, type RunFolder } from './spec-folders.ts';
import { parseTaskSpec, TASK_FILE, type TaskSpec } from './spec.ts';
import { validateTaskInput, type TaskValidation } from './validation.ts';
import { readYaml, writeYaml } from './yaml.ts';

export const taskFolders = new SpecFolders<TaskRunLogEntry>('task', TASK_FILE);

export type TaskRunFolder = RunFolder<TaskRunLogEntry>;

/**
 * Unreadable YAML becomes a single error at the root, so callers handle one kind of result.
 */
export function parseTaskYaml(text: string): TaskValidation {
  const reading = readYaml(text);
  if (reading.ok) return validateTaskInput(reading.value);
  return {
    valid: false,
    errors: [{ file: TASK_FILE, path: 'root', message: reading.error, severity: 'error' }],
    warnings: [],
  };
}

/**
 * Undefined means that there is no spec to read; a broken one comes back as an invalid result.
 */
export function loadTaskSpec(root: string, slug: string): TaskValidation | undefined {
  const text = taskFolders.readSpec(root, slug);
  return text === undefined ? undefined : parseTaskYaml(text);
}

/** Checks the structure only. */
export function saveTaskSpec(root: string, spec: TaskSpec): void {
  const parsed = parseTaskSpec(spec);
  if (!parsed.success) {
    throw new Error(
      `Refusing to save invalid task spec: ${parsed.error.issues.map(({ message }) => message).join('; ')}`,
    );
  }
  // The parsed data is written, not the argument: defaults are filled in and unknown keys are
  // gone. Its id names the folder.
  taskFolders.writeSpec(root, parsed.data.id, writeYaml(parsed.data));
}

export const listTaskSlugs = (root: string): string[] => taskFolders.listSlugs(root);

export const writeRunSpecSnapshot = (run: TaskRunFolder, spec: TaskSpec) => run.write(['spec.json'], spec);
/**
 * The type is only asserted, not checked. A missing or damaged snapshot gives undefined.
 */
export const readRunSpecSnapshot = (run: TaskRunFolder) => run.read<TaskSpec>(['spec.json']);
export const writeNodeOutput = (run: TaskRunFolder, id: string, output: NodeOutput) =>
  run.write(['nodes', `${id}.json`], output);
export const readNodeOutput = (run: TaskRunFolder, id: string) => run.read<NodeOutput>(['nodes', `${id}.json`]);
