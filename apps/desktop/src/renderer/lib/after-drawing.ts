/**
 * Lets what React has just built reach the screen first. Not by the next frame, which a window in the background
 * never gets.
 */
export const afterDrawing = (): Promise<void> => new Promise((resolve) => setTimeout(resolve));
