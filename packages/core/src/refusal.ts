/**
 * Why a call never ran: the user said no, the mode did, or another check; or it only had its source switched on, and
 * the message runs again with it.
 */
export type Setback = 'denied' | 'blocked' | 'refused' | 'activated';

/**
 * The first words of a call that was refused before it ran, in either backend. The chat tells such calls by them, once
 * it has taken off the tag.
 */
const REFUSED = /^(?:<tool_use_error>)?(?:PreToolUse:\S+ hook error|Call refused): /;

export const refusedWith = (reason: string): string => `Call refused: ${reason}`;

export const isRefusal = (result: string): boolean => REFUSED.test(result);

/** What a tool says of its own failure. It did run, and must not read as if it had been refused. */
export const failedWith = (result: string): string => (isRefusal(result) ? `Error: ${result}` : result);
