/** One node of the tree that the parser script prints; its class decides which further fields it has. */
export interface PowerShellNode {
  Type: string;
  Text?: string;
  [field: string]: unknown;
}

export interface PowerShellParseResult {
  success: boolean;
  ast?: PowerShellNode;
  /** Why the script failed. */
  error?: string;
  /** PowerShell's own complaints about the command. */
  parseErrors?: { Message: string }[];
}

export const isNode = (value: unknown): value is PowerShellNode =>
  typeof value === 'object' && value !== null && 'Type' in value && typeof value.Type === 'string';

/** PowerShell's JSON writes a list of one as its only item. */
export function nodesOf(value: unknown): PowerShellNode[] {
  return (Array.isArray(value) ? value : [value]).filter(isNode);
}

/** The nodes right below this one, in whatever fields they stand. */
export function findNestedNodes(node: PowerShellNode): PowerShellNode[] {
  return Object.entries(node).flatMap(([field, value]) => (field === 'Type' ? [] : collect(value)));
}

function collect(value: unknown): PowerShellNode[] {
  if (isNode(value)) return [value];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(collect) : [];
}
