/*
 * Turns raw task input into a parsed spec with a list of errors and warnings. Input that doesn't
 * parse yields only the schema's issues; a parsed spec goes through the checks of each node, then
 * those of the routes, the outputs and the whole graph. The checks share one record: they read its
 * spec, edges and params and add what they find to its findings, which are turned into the result
 * at the end. No check stops the next, so one pass can report several problems.
 */
import { say } from '../i18n/say.ts';
import { Findings, schemaErrorToIssues } from '../config/checks/findings.ts';
import { getModelById } from '../config/models.ts';
import type { ValidationResult } from '../config/validation-result.ts';
import { findCycle, graphMetrics, type Edges } from './graph.ts';
import { extractRefs } from './refs.ts';
import {
  DEFERRED_NODE_KINDS,
  fansOut,
  isJoinKind,
  materializeDeps,
  nodeDeps,
  nodeRefs,
  parseTaskSpec,
  TASK_CAPS,
  TASK_FILE,
  type TaskNode,
  type TaskSpec,
} from './spec.ts';
import { checkWhen } from './when.ts';

/** `spec` is there whenever the structure is sound, whatever the later checks find. */
export type TaskValidation = ValidationResult & { spec?: TaskSpec };

/**
 * The keys of `edges` serve as the known node ids, its values as the dependencies of each.
 * Messages are added to `findings` in place, so the checks return nothing.
 */
interface Check {
  spec: TaskSpec;
  edges: Edges;
  params: ReadonlySet<string>;
  findings: Findings;
}

const TEXT_ONLY = say('engine.check.textOnly');
/**
 * The backslash keeps the outer reference literal while the id is filled in: for "plan" the text
 * names ${nodes.plan.output}.
 */
const adviseWholeOutput = (id: string) => `Use \${nodes.${id}.output} to consume the node's full text output`;

export function validateTaskInput(raw: unknown): TaskValidation {
  const parsed = parseTaskSpec(raw);
  if (!parsed.success) return { valid: false, errors: schemaErrorToIssues(parsed.error, TASK_FILE), warnings: [] };
  return { ...validateTaskSpec(parsed.data), spec: parsed.data };
}

export function validateTaskSpec(spec: TaskSpec): ValidationResult {
  // A spec without params gives an empty set, so each parameter reference in it is reported as
  // unknown.
  const params = new Set(spec.params?.map(({ name }) => name));
  const check: Check = { spec, edges: materializeDeps(spec), params, findings: new Findings(TASK_FILE) };
  for (const node of spec.nodes) {
    checkFanOut(node, check);
    checkConditions(node, check);
    checkDependencies(node, check);
    checkModelAndLoop(node, check);
  }
  checkRoutes(check);
  checkOutputs(check);
  checkGraph(check);
  return check.findings.result();
}

/**
 * The tests don't exclude each other: a route that both loops and fans out collects three errors,
 * one for each pair of features that clash.
 */
function checkFanOut(node: TaskNode, { findings }: Check): void {
  const { id, kind, aggregate, loop } = node;
  const at = `nodes.${id}`;
  if (DEFERRED_NODE_KINDS.includes(kind)) {
    findings.warn(
      `${at}.kind`,
      say('engine.check.kindNotRun', { kind }),
      `Use kind: session until "${kind}" is implemented, or keep it and expect no special behaviour.`,
    );
  }
  // Compared with undefined and not by truth, so a count of 0 would clash with for_each as well.
  if (node.for_each && node.replicas !== undefined) {
    findings.error(
      `${at}.for_each`,
      say('engine.check.twoFanOuts', { node: id }),
      'Keep for_each (one copy per item) or replicas (a fixed count), not both.',
    );
  }
  if (kind === 'map' && !node.for_each) {
    findings.error(
      `${at}.for_each`,
      say('engine.check.mapNeedsItems'),
      'Add for_each: ${nodes.<id>.output}, or use kind: session.',
    );
  }
  // There is something to combine in two cases: the copies of a node that fans out, or the
  // dependencies of a join kind. Outside these the setting only earns a warning.
  if (aggregate && !fansOut(node) && !isJoinKind(kind)) {
    findings.warn(
      `${at}.aggregate`,
      say('engine.check.nothingToCombine', { aggregate }),
      'Add for_each/replicas to fan the node out, or use kind: aggregate to join its dependencies.',
    );
  }
  if (loop && fansOut(node)) {
    findings.error(
      `${at}.loop`,
      say('engine.check.loopsAndFansOut', { node: id }),
      'Split it: fan out over the items, and loop inside the step that needs repeating.',
    );
  }
  if (loop && kind === 'route') {
    findings.error(`${at}.loop`, say('engine.check.routeLoops'));
  }
  if (kind === 'route' && fansOut(node)) {
    findings.error(
      `${at}.kind`,
      say('engine.check.routeFansOut'),
      'Route once, and fan out inside the branch that needs it.',
    );
  }
}

function checkConditions({ id, loop, when, retry }: TaskNode, { findings }: Check): void {
  const at = `nodes.${id}`;
  // checkWhen returns at once for undefined, so a node without a loop or a guard needs no test
  // here. The hint stands in plain quotes, so its ${output} reaches the reader as written.
  checkWhen(
    loop?.until,
    `${at}.loop.until`,
    'engine.check.unreadableLoop',
    findings,
    ' ${output} is this iteration’s result.',
  );
  // This warns whether or not the target exists. checkModelAndLoop looks the target up, so one
  // unknown `else` gets this warning and an error.
  if (loop?.else) {
    findings.warn(
      `${at}.loop.else`,
      say('engine.check.elseNotTaken'),
      'Handle the exhausted case with a kind: finally node, or trigger: all_done.',
    );
  }
  checkWhen(when, `${at}.when`, 'engine.check.unreadableGuard', findings);
  if (retry?.when && retry.when !== 'error') {
    findings.warn(
      `${at}.retry.when`,
      say('engine.check.retryNotDetected', { when: retry.when }),
      'Use retry.when: error, or omit it (error is the default).',
    );
  }
}

/**
 * Compares two sources: the dependencies a node lists, and the references found in it. A listed
 * name can be the node itself or unknown; a reference can also lack its entry in depends_on.
 */
function checkDependencies(node: TaskNode, { edges, params, findings }: Check): void {
  const { id } = node;
  const dependsOn = `nodes.${id}.depends_on`;
  const inputs = `nodes.${id}.inputs`;
  for (const dependency of nodeDeps(node)) {
    // Asked before the lookup, so that a node naming itself gets its own message whatever `edges`
    // holds.
    if (dependency === id) findings.error(dependsOn, say('engine.check.nodeOnItself', { node: id }));
    else if (!edges.has(dependency))
      findings.error(dependsOn, say('engine.check.nodeOnUnknown', { node: id, other: dependency }));
  }
  for (const ref of nodeRefs(node)) {
    if (ref.kind === 'param') {
      if (!params.has(ref.name))
        findings.error(inputs, say('engine.check.unknownTaskParam', { ref: ref.raw, name: ref.name }));
    } else if (ref.nodeId === id) {
      findings.error(inputs, say('engine.check.nodeReadsItself', { node: id }));
    } else if (!edges.has(ref.nodeId)) {
      findings.error(inputs, say('engine.check.unknownNode', { ref: ref.raw, node: ref.nodeId }));
    } else {
      const { raw, nodeId, field } = ref;
      // The loop goes on after this warning: a field read from a node that isn't listed gets this
      // one and the one about the unlisted dependency.
      if (field)
        findings.warn(
          inputs,
          say('engine.check.readsField', { ref: raw, objection: TEXT_ONLY }),
          adviseWholeOutput(nodeId),
        );
      // Looks at the node's own list and not at `edges`, because the advice is about writing the
      // dependency down.
      if (nodeDeps(node).includes(nodeId)) continue;
      findings.warn(
        dependsOn,
        say('engine.check.unlistedDependency', { node: id, other: nodeId }),
        `Add "${nodeId}" to ${id}.depends_on so the edge is explicit`,
      );
    }
  }
}

function checkModelAndLoop(node: TaskNode, { spec, edges, findings }: Check): void {
  // The default model steps in only where the node's own is undefined. An unknown default is
  // therefore reported at each node that relies on it, under that node's path.
  const { id, loop, model = spec.defaults?.model } = node;
  if (model && !getModelById(model)) {
    findings.warn(
      `nodes.${id}.model`,
      say('engine.check.notBuiltInModel', { model }),
      'Ensure an LLM connection provides this model, or use a built-in id',
    );
  }
  // The cap itself is allowed; only a larger number is an error.
  if (loop && loop.max > TASK_CAPS.maxLoopIterations) {
    findings.error(
      `nodes.${id}.loop.max`,
      say('engine.check.loopTooLong', { found: loop.max, max: TASK_CAPS.maxLoopIterations }),
    );
  }
  if (loop?.else && !edges.has(loop.else)) {
    findings.error(`nodes.${id}.loop.else`, say('engine.check.elseOnUnknown', { node: loop.else }));
  }
}

function checkRoutes({ spec, edges, findings }: Check): void {
  // Gathers every id that some node depends on. With b depending on a, the set holds a: a route
  // named a passes, while a route named b has nothing to choose between and is warned about.
  const needed = new Set([...edges.values()].flatMap((dependencies) => [...dependencies]));
  for (const { id, kind } of spec.nodes) {
    if (kind !== 'route' || needed.has(id)) continue;
    findings.warn(
      `nodes.${id}.kind`,
      say('engine.check.noBranches', { node: id }),
      `Add depends_on: [${id}] to the nodes it should choose between.`,
    );
  }
}

/**
 * Outputs belong to no node, so there is no dependency list to compare with. A reference gets at
 * most one message, since the field is only looked at once the node is known.
 */
function checkOutputs({ spec, edges, params, findings }: Check): void {
  for (const [name, text] of Object.entries(spec.outputs ?? {})) {
    const at = `outputs.${name}`;
    for (const ref of extractRefs(text)) {
      if (ref.kind === 'param') {
        if (!params.has(ref.name))
          findings.error(at, say('engine.check.outputOnUnknownParam', { name, param: ref.name }));
      } else if (!edges.has(ref.nodeId)) {
        findings.error(at, say('engine.check.outputOnUnknown', { name, node: ref.nodeId }));
      } else if (ref.field) {
        findings.warn(
          at,
          `Output "${name}" reads a structured output field ${ref.raw}, ${TEXT_ONLY}`,
          adviseWholeOutput(ref.nodeId),
        );
      }
    }
  }
}

function checkGraph({ spec: { nodes }, edges, findings }: Check): void {
  const { maxDepth, maxWidth, maxNodes } = TASK_CAPS;
  const cycle = findCycle(nodes, edges);
  // Depth and width are measured only when there is no cycle, as a longest path has no end in a
  // circle. The number of nodes is checked in both cases.
  if (cycle) {
    findings.error('nodes', say('engine.check.nodeCycle', { cycle: cycle.join(' -> ') }));
  } else {
    const { depth, width } = graphMetrics(nodes, edges);
    if (depth > maxDepth) findings.error('nodes', say('engine.check.taskTooDeep', { found: depth, max: maxDepth }));
    if (width > maxWidth) findings.error('nodes', say('engine.check.taskTooWide', { found: width, max: maxWidth }));
  }
  if (nodes.length > maxNodes) {
    findings.error('nodes', say('engine.check.tooManyNodes', { found: nodes.length, max: maxNodes }));
  }
}
