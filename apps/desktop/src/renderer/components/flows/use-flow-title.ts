import { useAtomValue } from 'jotai';
import { flowsAtom } from '../../atoms/entities/flows.ts';

/** Where a title has no Latin letters, its slug says nothing. A flow that is gone has only that. */
export const useFlowTitle = (slug: string): string =>
  useAtomValue(flowsAtom).find((flow) => flow.slug === slug)?.title ?? slug;
