/** What every session tool answers. */
export interface ToolResult {
  content: { type: 'text'; text: string }[];
  structuredContent: Record<string, unknown>;
  isError: boolean;
}

const result = (text: string, isError: boolean): ToolResult => ({
  content: [{ type: 'text', text }],
  structuredContent: {},
  isError,
});

export const successResponse = (text: string): ToolResult => result(text, false);
export const errorResponse = (message: string): ToolResult => result(`[ERROR] ${message}`, true);
export const jsonResponse = (value: unknown): ToolResult => successResponse(JSON.stringify(value, null, 2));

export const errorText = (error: unknown): string => (error instanceof Error ? error.message : 'Unknown error');
