// Nothing imports this file. One import of a library that refers to Node's types, even of a type alone, would let
// `node:fs` and `process` pass in every window's file. The type check then fails here, and
// `tsc -p tsconfig.web.json --explainFiles` tells who brought "@types/node" in.

// @ts-expect-error A window has no `process`.
export type NodeProcess = typeof process;
