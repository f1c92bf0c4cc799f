import { setTimeout as wait } from 'node:timers/promises';
import { isSecretRefused } from '@velto/session-tools-core/handlers/sources/typed-secret';
import { EngineError } from '../../i18n/say.ts';
import { getSourceCredentialManager } from '../../sources/credential-manager.ts';
import { type LoadedSource, whyRefused } from '../../sources/types.ts';
import { createSourceServices } from './source-services.ts';

/** For a service that is to say whether it takes a key. */
const PATIENCE_MS = 10_000;

/** A mistyped key would else be told as a success, and only fail where nobody looks for it. */
export async function keepTypedKey(source: LoadedSource, value: string): Promise<void> {
  const late = wait(PATIENCE_MS, false, { ref: false });
  const services = createSourceServices(source.workspaceRootPath);
  const isRefused = await Promise.race([isSecretRefused(services, source.config, value), late]);
  if (isRefused) throw new EngineError(whyRefused(source));
  await getSourceCredentialManager().signIn(source, { value });
}
