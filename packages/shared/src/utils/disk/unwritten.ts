/**
 * By path, what a file will hold in a moment; `null` for one that will be gone. Who reads it has to start from that.
 */
export const unwritten = new Map<string, { readonly text: string | null; readonly number: number }>();
