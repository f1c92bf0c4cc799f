// What the adapter and its worker say to each other: one JSON object a line, on the worker's standard streams.
import type { Readable } from 'node:stream';
import type { WhatsAppUiEvent } from '@velto/shared/protocol/messaging';
import { parseJsonLine } from '@velto/shared/utils/disk/json-lines';
import type { IncomingAttachment } from '../contract.ts';

export interface StartCommand {
  type: 'start';
  authStateDir: string;
  pairingMode: 'qr' | 'code';
  /** Only what the user writes to themselves is passed on. */
  selfChatMode: boolean;
  /** Put before every text, since in the user's own chat the answers look like the user's words. */
  responsePrefix?: string;
}

export type SendCommand =
  | { type: 'send_text'; id: string; channelId: string; text: string }
  | { type: 'send_file'; id: string; channelId: string; dataBase64: string; filename: string; caption?: string };

export type WhatsAppWorkerCommand =
  | StartCommand
  | SendCommand
  | { type: 'submit_pairing_phone'; phoneNumber: string }
  | { type: 'shutdown' };

export interface WorkerSendResult {
  ok: boolean;
  messageId?: string;
  error?: string;
}

export interface IncomingEvent {
  type: 'incoming';
  channelId: string;
  messageId: string;
  senderId: string;
  senderName?: string;
  repliesTo?: string;
  text: string;
  attachments?: Omit<IncomingAttachment, 'fileId'>[];
  timestamp: number;
}

export type WhatsAppWorkerEvent =
  | WhatsAppUiEvent
  | IncomingEvent
  | { type: 'ready'; libraryVersion?: string }
  | ({ type: 'send_result'; id: string } & WorkerSendResult);

export const isGroupChat = (channelId: string): boolean => channelId.endsWith('@g.us');

export const encodeMessage = (frame: WhatsAppWorkerCommand | WhatsAppWorkerEvent): string =>
  `${JSON.stringify(frame)}\n`;

/** Splits at line feeds only: `readline` also splits at the Unicode separators, which JSON leaves in a text. */
export function readLines(stream: Readable, onLine: (line: string) => void): void {
  let unfinished = '';
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    const lines = chunk.split('\n');
    lines[0] = unfinished + lines[0];
    unfinished = lines.pop()!;
    for (const line of lines) if (line.trim()) onLine(line.trim());
  });
}

/** Lines that hold no frame are dropped. */
export function readFrames<Frame>(stream: Readable, onFrame: (frame: Frame) => void): void {
  readLines(stream, (line) => {
    const frame = parseJsonLine(line);
    if (frame) onFrame(frame as Frame);
  });
}
