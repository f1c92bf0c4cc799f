import type { MessagingLogger } from '../../logger.ts';
import type { WhatsAppWorkerEvent } from './protocol.ts';

/** Without the codes: whoever has one can link a device to the account. */
export function logFrame(log: MessagingLogger, frame: WhatsAppWorkerEvent): void {
  switch (frame.type) {
    case 'ready':
      return log.info('WhatsApp worker ready', {
        event: 'whatsapp_worker_ready',
        libraryVersion: frame.libraryVersion,
      });
    case 'qr':
      return log.info('WhatsApp QR received', { event: 'whatsapp_qr_received' });
    case 'pairing_code':
      return log.info('WhatsApp pairing code received', { event: 'whatsapp_pairing_code_received' });
    case 'connected':
      return log.info('WhatsApp connected', { event: 'whatsapp_connected', jid: frame.jid, name: frame.name });
    case 'disconnected': {
      const { loggedOut, reason } = frame;
      return log.warn('WhatsApp disconnected', { event: 'whatsapp_disconnected', loggedOut, reason });
    }
    case 'send_result': {
      const { ok, id: commandId, error } = frame;
      return ok ? undefined : log.error('WhatsApp send failed', { event: 'whatsapp_send_failed', commandId, error });
    }
    case 'error':
      return log.error('WhatsApp worker reported error', { event: 'whatsapp_worker_error', error: frame.message });
    case 'unavailable': {
      const { reason, message: error } = frame;
      return log.error('WhatsApp unavailable', { event: 'whatsapp_unavailable', reason, error });
    }
  }
}
