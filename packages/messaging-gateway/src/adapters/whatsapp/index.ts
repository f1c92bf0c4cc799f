import type { LinkedDeviceAdapter } from '../contract.ts';
import { WhatsAppAdapter } from './whatsapp-adapter.ts';

export const createAdapter = (): LinkedDeviceAdapter => new WhatsAppAdapter();
