export const answer = (text: string) => ({ content: [{ type: 'text' as const, text }] });

/** How the tools that the backend brings itself fail. */
export const failure = (message: string) => ({ ...answer(`Error: ${message}`), isError: true });
