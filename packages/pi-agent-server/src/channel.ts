/*
 * Writes a message to standard output, encoded by toLine.
 */
import { toLine, type ServerMessage } from '@velto/shared/agent/pi/protocol';

export const send = (message: ServerMessage): void => void process.stdout.write(toLine(message));
