import type { ServerConfig } from '@velto/shared/config/types';

export interface ServerFormState {
  enabled: boolean;
  port: string;
  tlsCertPath: string;
  tlsKeyPath: string;
  /** Has no field: it goes back as it came. */
  token: string;
}

export const DEFAULT_PORT = 9100;

export const configToForm = ({
  enabled,
  port,
  tlsCertPath = '',
  tlsKeyPath = '',
  token = '',
}: ServerConfig): ServerFormState => ({
  enabled,
  port: String(port),
  tlsCertPath,
  tlsKeyPath,
  token,
});

export const formToConfig = (form: ServerFormState): ServerConfig => ({
  enabled: form.enabled,
  port: Number.parseInt(form.port, 10) || DEFAULT_PORT,
  tlsCertPath: form.tlsCertPath.trim() || undefined,
  tlsKeyPath: form.tlsKeyPath.trim() || undefined,
  token: form.token || undefined,
});

/** The key of the text that says why the form can't be saved, if it can't. */
export function findServerFormError({ port, tlsCertPath, tlsKeyPath }: ServerFormState): string | undefined {
  const number = Number.parseInt(port, 10);
  if (!(number >= 1024 && number <= 65_535)) return 'settings.server.portValidation';
  if (tlsCertPath && !tlsKeyPath) return 'settings.server.privateKeyRequired';
  return tlsKeyPath && !tlsCertPath ? 'settings.server.certificateRequired' : undefined;
}
