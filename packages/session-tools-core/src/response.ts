/** What every session tool answers. */
export interface ToolResult {
  content: { type: 'text'; text: string }[];
  /**
   * Empty in all responses built here; jsonResponse too puts its value into the text.
   */
  structuredContent: Record<string, unknown>;
  isError: boolean;
}

export const textResponse = (text: string, isError: boolean): ToolResult => ({
  content: [{ type: 'text', text }],
  structuredContent: {},
  isError,
});

export const successResponse = (text: string): ToolResult => textResponse(text, false);
export const errorResponse = (message: string): ToolResult => textResponse(`[ERROR] ${message}`, true);
export const jsonResponse = (value: unknown): ToolResult => successResponse(JSON.stringify(value, null, 2));

/**
 * Only an Error has its message shown; a thrown string, for example, gives "Unknown error".
 */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : 'Unknown error');

/** What the work throws becomes the answer "Failed to <what>: …". */
export async function attempt(what: string, work: () => ToolResult | Promise<ToolResult>): Promise<ToolResult> {
  try {
    // Without the await, a rejected promise would leave this function uncaught instead of becoming
    // an error response.
    return await work();
  } catch (error) {
    return errorResponse(`Failed to ${what}: ${errorText(error)}`);
  }
}
