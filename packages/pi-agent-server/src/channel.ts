import { toLine, type ServerMessage } from '@velto/shared/agent/pi/protocol';

export const send = (message: ServerMessage): void => void process.stdout.write(toLine(message));

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
