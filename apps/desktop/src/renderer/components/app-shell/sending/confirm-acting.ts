import { i18n } from '@velto/shared/i18n/instance';
import type { DesktopApi } from '../../../lib/desktop-api.ts';
import { confirmForeignText } from '../../ui/confirm-foreign-text.tsx';

type Resources = Parameters<DesktopApi['importResources']>[1]['resources'];

const write = (value: unknown) => JSON.stringify(value, null, 2);

const readText = ({ contentBase64 }: { contentBase64: string }) =>
  new TextDecoder().decode(Uint8Array.from(atob(contentBase64), (character) => character.charCodeAt(0)));

/** The programs that connectors start, what agents may do with them unasked, and automations. */
function listActing({ sources = [], automations = [] }: Resources): string[] {
  const programs = sources.map(({ config }) => config['mcp'] as { command?: string } | undefined);
  const rules = sources.flatMap(({ files }) =>
    files.filter((file) => /permissions\.json\W*$/i.test(file.relativePath)),
  );
  return [
    ...programs.filter((mcp) => mcp?.command).map(write),
    ...rules.map(readText),
    ...automations.map(({ event, matcher }) => write({ [event]: matcher })),
  ];
}

/** Another server says what its connector or automation is, and need not say what its list has shown. */
export async function confirmActing(resources: Resources, names: { name: string; target: string }): Promise<boolean> {
  const parts = listActing(resources);
  if (parts.length === 0) return true;
  return confirmForeignText({
    title: i18n.t('sendResource.actsTitle', names),
    body: i18n.t('sendResource.actsBody'),
    text: parts.join('\n\n'),
    confirmLabel: i18n.t('common.send'),
  });
}
