/*
 * Checks a flow in two stages: first its structure against the schema, then what the parts say
 * about each other. The second stage builds the step map and the edges once and hands them to each
 * check along with one shared collection of findings. The checks add to that collection instead of
 * stopping at the first problem, so one pass can report many. Errors are for what can't stand,
 * warnings for unknown models and for guards that may read a step too early.
 */
import { say } from '../i18n/say.ts';
import { Findings, schemaErrorToIssues } from '../config/checks/findings.ts';
import type { ValidationResult } from '../config/validation-result.ts';
import { findCycle, graphMetrics, upstreamOf, type Edges } from '../tasks/graph.ts';
import type { Ref } from '../tasks/refs.ts';
import { checkWhen } from '../tasks/when.ts';
import { extractFlowRefs } from './refs.ts';
import {
  FLOW_CAPS,
  FLOW_FILE,
  materializeStepDeps,
  outputsOf,
  parseFlowSpec,
  stepRefs,
  type FlowSpec,
  type FlowStep,
} from './spec.ts';

export interface FlowValidateOptions {
  /**
   * Named in the findings as their source; `flow.yaml` when absent.
   */
  file?: string;
  /** When given, other models are warned about. */
  knownModelIds?: ReadonlySet<string>;
}

/** `spec` is there whenever the structure is sound, whatever the later checks find. */
export type FlowValidation = ValidationResult & { spec?: FlowSpec };

/**
 * What the checks share for one validation. They read the spec, the steps and the edges, and write
 * to `findings` alone.
 */
interface Check {
  spec: FlowSpec;
  steps: ReadonlyMap<string, FlowStep>;
  edges: Edges;
  findings: Findings;
  isUnknownModel(model: string | undefined): boolean;
}

/**
 * The spec comes back even when later checks found errors, so having a spec doesn't mean the flow
 * is valid. Callers have to look at `valid` as well.
 */
export function validateFlowInput(raw: unknown, options: FlowValidateOptions = {}): FlowValidation {
  const parsed = parseFlowSpec(raw);
  if (parsed.success) return { ...validateFlowSpec(parsed.data, options), spec: parsed.data };
  return { valid: false, errors: schemaErrorToIssues(parsed.error, options.file ?? FLOW_FILE), warnings: [] };
}

export function validateFlowSpec(spec: FlowSpec, { file, knownModelIds }: FlowValidateOptions = {}): ValidationResult {
  const check: Check = {
    spec,
    steps: new Map(spec.steps.map((step) => [step.id, step])),
    edges: materializeStepDeps(spec),
    findings: new Findings(file ?? FLOW_FILE),
    // The comparison with false matters: without a list of known models the lookup gives
    // undefined, and no model counts as unknown. A step that names no model isn't unknown either.
    isUnknownModel: (model) => model !== undefined && knownModelIds?.has(model) === false,
  };
  checkCaps(check);
  for (const step of spec.steps) {
    checkStep(step, check);
    checkGuardAndModel(step, check);
  }
  checkDefaults(check);
  checkGraph(check);
  checkOutputs(check);
  return check.findings.result();
}

function checkCaps({ spec: { steps, params = [], outputs = [] }, findings }: Check): void {
  const { maxSteps, maxParams, maxOutputs } = FLOW_CAPS;
  // The caps are inclusive: 48 steps pass, 49 are an error.
  if (steps.length > maxSteps) {
    findings.error(
      'steps',
      say('engine.check.tooManySteps', { max: maxSteps, found: steps.length }),
      'Split the flow, and call one from the other.',
    );
  }
  if (params.length > maxParams) findings.error('params', say('engine.check.tooManyParams', { max: maxParams }));
  if (outputs.length > maxOutputs) findings.error('outputs', say('engine.check.tooManyOutputs', { max: maxOutputs }));
}

/**
 * Serves both prompts and flow outputs. `place` changes nothing but the advice, as adding a param
 * or taking the full text is suggested for prompts only.
 */
function checkRef(ref: Ref, path: string, place: 'prompt' | 'output', { spec, steps, findings }: Check): void {
  if (ref.kind === 'param') {
    if (spec.params?.some(({ name }) => name === ref.name)) return;
    const suggestion = place === 'prompt' ? `Add "${ref.name}" under params, or correct the reference.` : undefined;
    return findings.error(path, say('engine.check.unknownParam', { ref: ref.raw }), suggestion);
  }
  const { raw, nodeId, field } = ref;
  const target = steps.get(nodeId);
  if (!target) return findings.error(path, say('engine.check.unknownStep', { ref: raw, step: nodeId }));
  // A reference without a field means the step's whole output, which needs no declaration. A field
  // has to be among the outputs the step declares.
  if (!field || outputsOf(target).has(field)) return;
  // The backslash keeps the first `${` literal, so for a step "report" the advice reads
  // `${steps.report.output}`.
  const other = place === 'prompt' ? `, or use \${steps.${nodeId}.output} for its full text` : '';
  findings.error(
    path,
    say('engine.check.unknownField', { ref: raw, field, step: nodeId }),
    `Declare it under steps.${nodeId}.outputs${other}.`,
  );
}

function checkStep(step: FlowStep, check: Check): void {
  const { steps, findings } = check;
  const { id } = step;
  const at = `steps.${id}`;
  checkWhen(step.when, `${at}.when`, 'engine.check.unreadableGuard', findings);
  if (step.permissionMode === 'ask') {
    findings.error(
      `${at}.permissionMode`,
      say('engine.check.stepAsks'),
      'Use "allow-all" for a step that acts, or "safe" for one that only reads.',
    );
  }
  for (const dependency of step.depends_on ?? []) {
    if (dependency === id) findings.error(`${at}.depends_on`, say('engine.check.stepOnItself', { step: id }));
    else if (!steps.has(dependency))
      findings.error(`${at}.depends_on`, say('engine.check.stepOnUnknown', { step: id, other: dependency }));
  }
  // These include the references in the step's inputs, and they are reported under the prompt's
  // path too.
  for (const ref of stepRefs(step)) {
    // Has to come before checkRef, which would find the step in the map and accept the reference.
    if (ref.kind === 'node' && ref.nodeId === id)
      findings.error(`${at}.prompt`, say('engine.check.stepReadsItself', { step: id }));
    else checkRef(ref, `${at}.prompt`, 'prompt', check);
  }
}

function checkGuardAndModel({ id, when, model }: FlowStep, { steps, edges, findings, isUnknownModel }: Check): void {
  // Worked out only for a step with a guard, since nothing else here needs it.
  const upstream = when ? upstreamOf(id, edges) : undefined;
  for (const ref of extractFlowRefs(when)) {
    // Params, the step itself and steps already upstream need no word here. What is left is a step
    // that exists but needn't have finished, which is a warning, or one that doesn't exist, which
    // is an error.
    if (ref.kind !== 'node' || ref.nodeId === id || upstream?.has(ref.nodeId)) continue;
    if (steps.has(ref.nodeId)) {
      findings.warn(
        `steps.${id}.when`,
        say('engine.check.guardTooEarly', { other: ref.nodeId, step: id }),
        `Add "${ref.nodeId}" to steps.${id}.depends_on.`,
      );
    } else {
      findings.error(`steps.${id}.when`, say('engine.check.guardOnUnknown', { step: ref.nodeId }));
    }
  }
  if (model && isUnknownModel(model))
    findings.warn(`steps.${id}.model`, say('engine.check.unknownStepModel', { model }));
}

function checkDefaults({ spec: { defaults = {} }, findings, isUnknownModel }: Check): void {
  if (defaults.permissionMode === 'ask') {
    findings.error(
      'defaults.permissionMode',
      say('engine.check.flowAsks'),
      'Use "allow-all" for a flow that acts, or "safe" for one that only reads.',
    );
  }
  if (defaults.model && isUnknownModel(defaults.model))
    findings.warn('defaults.model', say('engine.check.unknownModel', { model: defaults.model }));
}

function checkGraph({ spec: { steps }, edges, findings }: Check): void {
  const cycle = findCycle(steps, edges);
  // Ends the check here, because depth has no meaning in a graph that runs in a circle.
  if (cycle) {
    return findings.error(
      'steps',
      say('engine.check.stepCycle', { cycle: cycle.join(' → ') }),
      'Remove one dependency, or the reference that implies it.',
    );
  }
  const { maxDepth, maxWidth } = FLOW_CAPS;
  const { depth, width } = graphMetrics(steps, edges);
  if (depth > maxDepth) findings.error('steps', say('engine.check.flowTooDeep', { found: depth, max: maxDepth }));
  if (width > maxWidth) findings.error('steps', say('engine.check.flowTooWide', { found: width, max: maxWidth }));
}

function checkOutputs(check: Check): void {
  for (const { name, from } of check.spec.outputs ?? []) {
    const refs = extractFlowRefs(from);
    // An output made of fixed text alone is an error, though a prompt without references is fine.
    // The loop below then has nothing to do.
    if (refs.length === 0) {
      check.findings.error(
        `outputs.${name}`,
        say('engine.check.unboundOutput', { name, field: '`from`' }),
        'Bind it to a step, e.g. from: "${steps.report.output}".',
      );
    }
    for (const ref of refs) checkRef(ref, `outputs.${name}`, 'output', check);
  }
}
