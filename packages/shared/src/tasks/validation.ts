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

interface Check {
  spec: TaskSpec;
  edges: Edges;
  params: ReadonlySet<string>;
  findings: Findings;
}

const TEXT_ONLY = 'but node outputs carry only free-form text in v1 — the token will be left unresolved at runtime';
const adviseWholeOutput = (id: string) => `Use \${nodes.${id}.output} to consume the node's full text output`;

export function validateTaskInput(raw: unknown): TaskValidation {
  const parsed = parseTaskSpec(raw);
  if (!parsed.success) return { valid: false, errors: schemaErrorToIssues(parsed.error, TASK_FILE), warnings: [] };
  return { ...validateTaskSpec(parsed.data), spec: parsed.data };
}

export function validateTaskSpec(spec: TaskSpec): ValidationResult {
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

function checkFanOut(node: TaskNode, { findings }: Check): void {
  const { id, kind, aggregate, loop } = node;
  const at = `nodes.${id}`;
  if (DEFERRED_NODE_KINDS.includes(kind)) {
    findings.warn(
      `${at}.kind`,
      `"${kind}" is validated but not executed yet — this node will run as a plain session`,
      `Use kind: session until "${kind}" is implemented, or keep it and expect no special behaviour.`,
    );
  }
  if (node.for_each && node.replicas !== undefined) {
    findings.error(
      `${at}.for_each`,
      `Node "${id}" sets both for_each and replicas — the number of copies would have two answers`,
      'Keep for_each (one copy per item) or replicas (a fixed count), not both.',
    );
  }
  if (kind === 'map' && !node.for_each) {
    findings.error(
      `${at}.for_each`,
      'A map node needs for_each — there is nothing to map over without it',
      'Add for_each: ${nodes.<id>.output}, or use kind: session.',
    );
  }
  if (aggregate && !fansOut(node) && !isJoinKind(kind)) {
    findings.warn(
      `${at}.aggregate`,
      `aggregate: "${aggregate}" has nothing to combine — this node produces a single result`,
      'Add for_each/replicas to fan the node out, or use kind: aggregate to join its dependencies.',
    );
  }
  if (loop && fansOut(node)) {
    findings.error(
      `${at}.loop`,
      `Node "${id}" both loops and fans out — one node cannot repeat and multiply at the same time`,
      'Split it: fan out over the items, and loop inside the step that needs repeating.',
    );
  }
  if (loop && kind === 'route') {
    findings.error(`${at}.loop`, 'A route node cannot loop — repeating a decision does not make a different one');
  }
  if (kind === 'route' && fansOut(node)) {
    findings.error(
      `${at}.kind`,
      "A route node cannot fan out — several copies would each pick a branch and skip the others' choices",
      'Route once, and fan out inside the branch that needs it.',
    );
  }
}

function checkConditions({ id, loop, when, retry }: TaskNode, { findings }: Check): void {
  const at = `nodes.${id}`;
  checkWhen(
    loop?.until,
    `${at}.loop.until`,
    'Cannot read the loop condition: ',
    findings,
    ' ${output} is this iteration’s result.',
  );
  if (loop?.else) {
    findings.warn(
      `${at}.loop.else`,
      'loop.else is not taken yet — a loop that exhausts its max fails the node instead',
      'Handle the exhausted case with a kind: finally node, or trigger: all_done.',
    );
  }
  checkWhen(when, `${at}.when`, 'Cannot read the when guard: ', findings);
  if (retry?.when && retry.when !== 'error') {
    findings.warn(
      `${at}.retry.when`,
      `retry.when: "${retry.when}" is not detected yet — only "error" triggers a retry`,
      'Use retry.when: error, or omit it (error is the default).',
    );
  }
}

function checkDependencies(node: TaskNode, { edges, params, findings }: Check): void {
  const { id } = node;
  const dependsOn = `nodes.${id}.depends_on`;
  const inputs = `nodes.${id}.inputs`;
  for (const dependency of nodeDeps(node)) {
    if (dependency === id) findings.error(dependsOn, `Node "${id}" depends on itself`);
    else if (!edges.has(dependency)) findings.error(dependsOn, `Node "${id}" depends on unknown node "${dependency}"`);
  }
  for (const ref of nodeRefs(node)) {
    if (ref.kind === 'param') {
      if (!params.has(ref.name))
        findings.error(inputs, `Reference ${ref.raw} uses undeclared task param "${ref.name}"`);
    } else if (ref.nodeId === id) {
      findings.error(inputs, `Node "${id}" references its own output`);
    } else if (!edges.has(ref.nodeId)) {
      findings.error(inputs, `Reference ${ref.raw} points to unknown node "${ref.nodeId}"`);
    } else {
      const { raw, nodeId, field } = ref;
      if (field)
        findings.warn(
          inputs,
          `Reference ${raw} reads a structured output field, ${TEXT_ONLY}`,
          adviseWholeOutput(nodeId),
        );
      if (nodeDeps(node).includes(nodeId)) continue;
      findings.warn(
        dependsOn,
        `Node "${id}" references "${nodeId}" output but does not list it in depends_on`,
        `Add "${nodeId}" to ${id}.depends_on so the edge is explicit`,
      );
    }
  }
}

function checkModelAndLoop(node: TaskNode, { spec, edges, findings }: Check): void {
  const { id, loop, model = spec.defaults?.model } = node;
  if (model && !getModelById(model)) {
    findings.warn(
      `nodes.${id}.model`,
      `Model "${model}" is not a known built-in model`,
      'Ensure an LLM connection provides this model, or use a built-in id',
    );
  }
  if (loop && loop.max > TASK_CAPS.maxLoopIterations) {
    findings.error(`nodes.${id}.loop.max`, `Loop max ${loop.max} exceeds the cap of ${TASK_CAPS.maxLoopIterations}`);
  }
  if (loop?.else && !edges.has(loop.else)) {
    findings.error(`nodes.${id}.loop.else`, `loop.else points to unknown node "${loop.else}"`);
  }
}

function checkRoutes({ spec, edges, findings }: Check): void {
  const needed = new Set([...edges.values()].flatMap((dependencies) => [...dependencies]));
  for (const { id, kind } of spec.nodes) {
    if (kind !== 'route' || needed.has(id)) continue;
    findings.warn(
      `nodes.${id}.kind`,
      `Route node "${id}" has no branches — no node depends on it, so there is nothing to route to`,
      `Add depends_on: [${id}] to the nodes it should choose between.`,
    );
  }
}

function checkOutputs({ spec, edges, params, findings }: Check): void {
  for (const [name, text] of Object.entries(spec.outputs ?? {})) {
    const at = `outputs.${name}`;
    for (const ref of extractRefs(text)) {
      if (ref.kind === 'param') {
        if (!params.has(ref.name)) findings.error(at, `Output "${name}" references undeclared param "${ref.name}"`);
      } else if (!edges.has(ref.nodeId)) {
        findings.error(at, `Output "${name}" references unknown node "${ref.nodeId}"`);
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
  if (cycle) {
    findings.error('nodes', `Dependency cycle detected: ${cycle.join(' -> ')}`);
  } else {
    const { depth, width } = graphMetrics(nodes, edges);
    if (depth > maxDepth) findings.error('nodes', `Graph depth ${depth} exceeds cap ${maxDepth} — simplify the chain`);
    if (width > maxWidth)
      findings.error('nodes', `Graph width ${width} exceeds cap ${maxWidth} — reduce parallel fan-out`);
  }
  if (nodes.length > maxNodes) {
    findings.error('nodes', `Task has ${nodes.length} nodes, exceeding the cap of ${maxNodes} — simplify the graph`);
  }
}
