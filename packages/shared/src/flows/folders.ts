import { SpecFolders } from '../tasks/spec-folders.ts';
import type { FlowRunLogEntry } from './run-log.ts';

/** Apart from the store, so that listing flows loads no parser. */
export const flowFolders = new SpecFolders<FlowRunLogEntry>('flow', 'flow.yaml');

export const listFlowSlugs = (root: string): string[] => flowFolders.listSlugs(root);
