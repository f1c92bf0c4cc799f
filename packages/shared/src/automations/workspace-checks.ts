/*
 * Looks for references in automations that lead nowhere: labels, flows, connections and models. It
 * walks events, then their matchers, then the actions of each, and hands every reference to a
 * small check that reports through the shared `findings`. Nothing is returned and nothing stops at
 * the first problem. An unknown flow or connection is an error, while an unknown label or a
 * doubtful model is only a warning.
 */
import { say } from '../i18n/say.ts';
import { connectionModelId, getDefaultModelsForConnection } from '../config/llm/llm-connections.ts';
import { getLlmConnection } from '../config/llm/llm-connection-store.ts';
import type { Findings } from '../config/checks/findings.ts';
import { listFlowSlugs } from '../flows/folders.ts';
import { isValidLabelId } from '../labels/operations.ts';
import { extractLabelId } from '../labels/values.ts';

/**
 * Just the fields that are compared here. The type of an action is a plain string, so kinds that
 * need no check pass through untouched.
 */
export interface RawMatcher {
  labels?: string[];
  actions: { type: string; flow?: string; llmConnection?: string; model?: string }[];
}

/** Compares an automation, as it stands in the file, with the labels, flows and connections that there are. */
export function checkAgainstWorkspace(
  workspaceRoot: string,
  automations: Readonly<Record<string, RawMatcher[]>>,
  findings: Findings,
): void {
  // Filled by the first action that names a flow and reused for the rest, so the folders are
  // listed at most once a run, and not at all without such an action.
  let flowSlugs: readonly string[] | undefined;
  for (const [event, matchers] of Object.entries(automations)) {
    for (const [index, { labels, actions }] of matchers.entries()) {
      // The second matcher of `LabelAdd` gives `automations.LabelAdd[1]`; the index counts from
      // zero within its event.
      const path = `automations.${event}[${index}]`;
      for (const entry of labels ?? []) checkLabel(workspaceRoot, entry, `${path}.labels`, findings);
      for (const { type, flow, llmConnection, model } of actions) {
        // A missing or empty `flow` is passed over here without a finding.
        if (type === 'flow' && flow) {
          checkFlow(flow, (flowSlugs ??= listFlowSlugs(workspaceRoot)), `${path}.actions`, findings);
        }
        if (type === 'prompt' && llmConnection) checkModel(llmConnection, model, `${path}.actions`, findings);
      }
    }
  }
}

function checkLabel(workspaceRoot: string, entry: string, path: string, findings: Findings): void {
  const id = extractLabelId(entry);
  if (isValidLabelId(workspaceRoot, id)) return;
  const suggestion = 'Create this label in labels/config.json or use an existing label ID';
  findings.warn(path, `Label "${id}" does not exist in workspace`, suggestion);
}

function checkFlow(slug: string, slugs: readonly string[], path: string, findings: Findings): void {
  // This test must come first: a name with a variable is not among the slugs and would otherwise
  // be reported as an error.
  if (slug.includes('$')) {
    findings.warn(path, `Flow "${slug}" is a variable template — it can only be checked once expanded at runtime`);
  } else if (!slugs.includes(slug)) {
    findings.error(path, say('engine.check.unknownFlow', { flow: slug }), 'Create the flow, or correct the slug.');
  }
}

function checkModel(slug: string, model: string | undefined, path: string, findings: Findings): void {
  const connection = getLlmConnection(slug);
  // Without a connection there is no model list to compare with, so the model is left unchecked.
  if (!connection) {
    const suggestion = 'Check the connection slug in AI Settings or config.json';
    return findings.error(path, say('engine.check.unknownConnection', { connection: slug }), suggestion);
  }
  if (!model) return;
  const { providerType, piAuthProvider } = connection;
  // The defaults stand in only for an absent list. An empty one is kept, and then any named model
  // gets the warning.
  const models = connection.models ?? getDefaultModelsForConnection(providerType, piAuthProvider);
  const ids = models.map(connectionModelId);
  const wanted = model.toLowerCase();
  // Part of an id is enough, whatever its case: `Mini` is accepted when the list has
  // `vendor/large-mini`.
  if (ids.some((id) => id === model || id.endsWith(`/${model}`) || id.toLowerCase().includes(wanted))) return;
  // With 7 ids the hint shows the first 5 and then `, ... (7 total)`; with 5 or fewer it shows
  // them all and no suffix.
  const more = ids.length > 5 ? `, ... (${ids.length} total)` : '';
  findings.warn(
    path,
    `Model "${model}" may not be available on connection "${slug}" (${providerType})`,
    `Available models: ${ids.slice(0, 5).join(', ')}${more}`,
  );
}
