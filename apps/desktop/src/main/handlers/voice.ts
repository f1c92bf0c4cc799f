/*
 * Passes recorded audio from a client to the transcriber and returns its result, logging a failure
 * before the client receives it.
 */
import type { RpcServer } from '@velto/server-core/transport/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { mainLog } from '../logger/index.ts';
import type { Transcriber } from '../voice/transcriber.ts';

export const HANDLED_CHANNELS: readonly string[] = [RPC_CHANNELS.voice.TRANSCRIBE];

export function registerVoiceHandlers(server: RpcServer, transcriber: Transcriber): void {
  server.handle(RPC_CHANNELS.voice.TRANSCRIBE, async ({ clientId }, bytes, mimeType, language) => {
    // The transcriber gets a Node buffer, whatever byte form the transport delivered. An empty
    // language becomes undefined in the call below.
    const audio = Buffer.from(bytes);
    try {
      return await transcriber.transcribe({
        clientId,
        audio,
        mimeType: mimeType ?? '',
        language: language || undefined,
      });
    } catch (error) {
      mainLog.error('[voice] transcription failed:', error);
      throw error;
    }
  });
}
