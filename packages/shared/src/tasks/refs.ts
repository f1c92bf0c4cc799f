export type Ref =
  | { kind: 'node'; nodeId: string; field?: string; raw: string }
  | { kind: 'param'; name: string; raw: string };

export type Values = Record<string, unknown>;

export interface NodeOutput {
  text: string;
  /** The declared fields that it produced. */
  params?: Values;
}

export interface RefContext {
  nodeOutputs: Record<string, NodeOutput>;
  params?: Values;
}

export interface InterpolateOptions {
  /** What stands for a reference that cannot be resolved; the reference itself by default. */
  onMissing?: (ref: Ref) => string;
}

const REF = /\$\{\s*(?:nodes\.([a-z0-9][a-z0-9-]*)\.output(?:\.([\w-]+))?|params\.([A-Za-z_]\w*))\s*\}/g;

function toRef(raw: string, nodeId?: string, field?: string, name = ''): Ref {
  return nodeId ? { kind: 'node', nodeId, ...(field && { field }), raw } : { kind: 'param', name, raw };
}

export function extractRefs(text: string | undefined): Ref[] {
  return [...(text ?? '').matchAll(REF)].map(([raw, nodeId, field, name]) => toRef(raw, nodeId, field, name));
}

/** "constructor" is a name like any other. */
export function ownValue<T>(values: Record<string, T> | undefined, name: string): T | undefined {
  return values && Object.hasOwn(values, name) ? values[name] : undefined;
}

export const stringifyValue = (value: unknown): string =>
  typeof value === 'object' ? JSON.stringify(value) : String(value);

/** With its own type; undefined when it is missing. */
export function valueOfRef(ref: Ref, { nodeOutputs, params }: RefContext): unknown {
  if (ref.kind === 'param') return ownValue(params, ref.name);
  const output = ownValue(nodeOutputs, ref.nodeId);
  return ref.field ? ownValue(output?.params, ref.field) : output?.text;
}

/** What is put in is not looked at again. */
export function interpolateRefs(template: string, context: RefContext, options: InterpolateOptions = {}): string {
  return template.replace(REF, (raw, nodeId?: string, field?: string, name?: string) => {
    const ref = toRef(raw, nodeId, field, name);
    const value = valueOfRef(ref, context);
    return value === undefined ? (options.onMissing?.(ref) ?? raw) : stringifyValue(value);
  });
}

export type InputRef = string | { from: string; summarize?: boolean };

export const inputSource = (input: InputRef): string => (typeof input === 'string' ? input : input.from);
