/*
 * Opens the flow editor for the slug in the route. Closing leads back to the flow, or to the list
 * of flows if the slug is NEW_FLOW, and saving leads to the slug the editor reports.
 */
import { NEW_FLOW } from '../atoms/entities/flows.ts';
import { FlowEditor } from '../components/flows/editor/FlowEditor.tsx';
import { navigate, routes } from '../lib/navigate.ts';
import type { PageProps } from '../lib/navigation/page-id.ts';

export function FlowEditPage({ flowSlug }: PageProps<'flow-edit'>) {
  const before = flowSlug === NEW_FLOW ? routes.view.flows() : routes.view.flow(flowSlug);
  return (
    <FlowEditor slug={flowSlug} onClose={() => navigate(before)} onSaved={(slug) => navigate(routes.view.flow(slug))} />
  );
}
