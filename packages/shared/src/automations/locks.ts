import { createKeyedMutex, type KeyedMutex } from '../utils/keyed-mutex.ts';

/** Held by everyone who reads `automations.json` of a workspace to change it, until the new file is in place. */
export const withConfigMutex: KeyedMutex = createKeyedMutex();

/** Held while a workspace's automation history or its queue of retries is written. */
export const withMutex: KeyedMutex = createKeyedMutex();
