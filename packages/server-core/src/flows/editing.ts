/*
 * Turns flow YAML into a validation answer, a saved flow or a loaded one. Text that doesn't parse
 * is answered with its validation rather than an error, and a save of it stops before the disk is
 * touched.
 */
import { flowFolders } from '@velto/shared/flows/folders';
import { parseFlowFile, saveFlowSpec } from '@velto/shared/flows/storage';
import type { FlowGetResult, FlowSaveRequest, FlowSaveResult } from '@velto/shared/protocol/flows';
import { SavedElsewhere } from '@velto/shared/utils/disk/save-over';
import { notFound, toValidationDto } from '../runs/validation-dto.ts';

export const validateFlow = (yaml: string) => toValidationDto(parseFlowFile(yaml));

export function saveFlow(root: string, { yaml, isNew, basedOn }: FlowSaveRequest): FlowSaveResult {
  const parsed = parseFlowFile(yaml);
  const validation = toValidationDto(parsed);
  if (!parsed.valid || !parsed.spec) return { slug: '', revision: 0, validation };
  const id = flowFolders.slugFor(root, parsed.spec.id, isNew ?? false);
  // The text that the edit began from must still be what the folder holds. A flow deleted
  // meanwhile reads as undefined, which differs too, so the save is refused then as well.
  if (basedOn !== undefined && basedOn !== flowFolders.readSpec(root, id))
    throw new SavedElsewhere(flowFolders.specPath(root, id)!);
  return { slug: id, revision: saveFlowSpec(root, { ...parsed.spec, id }).revision, validation };
}

export function getFlow(root: string, slug: string): FlowGetResult {
  const yaml = flowFolders.readSpec(root, slug);
  if (yaml === undefined) return { slug, validation: notFound(`Flow "${slug}" not found`) };
  const parsed = parseFlowFile(yaml);
  return { slug, validation: toValidationDto(parsed), spec: parsed.spec, yaml };
}
