/*
 * Draws one AI connection with its badges, a status line and a menu of actions. Renaming, editing,
 * deleting and the like are passed up through callbacks; only validation is run here, against the
 * desktop API. Its outcome lives in the row's own state, which the menu reads to block a second
 * run and the status line reads to replace the usual description for a few seconds. Rows therefore
 * validate independently of one another.
 */
import {
  resolveMidStreamBehavior,
  type LlmConnectionWithStatus,
  type MidStreamBehavior,
} from '@velto/shared/config/llm/llm-connections';
import { describeFailure } from '@velto/shared/i18n/engine-text';
import {
  cn,
  MenuChoices,
  Hint,
  IconButton,
  PopupMenu,
  PopupSubmenu,
  StyledDropdownMenuItem as Item,
  StyledDropdownMenuSeparator,
} from '@velto/ui';
import { Ellipsis, TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Badge } from '../../../components/ui/display/badge.tsx';
import { ConnectionIcon } from '../../../components/ui/display/connection-icon.tsx';
import { useAnswerFor } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { throwIfRefused } from '../../../lib/throw-if-refused.ts';
import { describeConnection, joinParts } from './describe-connection.ts';

interface ConnectionRowProps {
  connection: LlmConnectionWithStatus;
  isLastConnection: boolean;
  isDuplicateAccount: boolean;
  onRenameClick: () => void;
  onSetDefault: () => void;
  onEdit: () => void;
  onSetMidStreamBehavior: (behavior: MidStreamBehavior) => void;
  onDelete: () => void;
}

/**
 * An untried result is neither success nor failure: the call was answered, but the answer says
 * that the connection was not tried. It is shown in the muted tone.
 */
interface Validation {
  state: 'validating' | 'untried' | 'success' | 'error';
  text: string;
}

/**
 * Runs the check for one connection and holds its passing result; undefined means that there is
 * nothing to report.
 */
function useValidation(slug: string) {
  const { t } = useTranslation();
  const [validation, setValidation] = useState<Validation>();
  // A success is cleared after 3 seconds, an untried or failed result after 5. A running check has
  // no timer, so its text stays until the answer arrives.
  useEffect(() => {
    if (!validation || validation.state === 'validating') return undefined;
    const timer = setTimeout(() => setValidation(undefined), validation.state === 'success' ? 3000 : 5000);
    // Starting a new check or leaving the page drops the old timer, which would otherwise wipe out
    // the newer state.
    return () => clearTimeout(timer);
  }, [validation]);
  const validate = async () => {
    setValidation({ state: 'validating', text: t('common.checking') });
    try {
      const result = await desktopApi().testLlmConnection(slug);
      // Whatever this throws ends in the catch below, just like a failed call, so the result is
      // read only once it has passed.
      throwIfRefused(result);
      if (result.isUntried) setValidation({ state: 'untried', text: t('settings.ai.connectionUntried') });
      else setValidation({ state: 'success', text: t('settings.ai.connectionValid') });
    } catch (failure) {
      setValidation({ state: 'error', text: describeFailure(failure) ?? t('onboarding.errors.testFailed') });
    }
  };
  // The promise can be dropped here because failures of the check are caught inside and turned
  // into an error state.
  return { validation, validate: () => void validate() };
}

/**
 * The address is asked for only when the provider type is 'pi'; for other types the lookup gets
 * undefined instead of an id.
 */
function useProviderUrl({ providerType, piAuthProvider }: LlmConnectionWithStatus) {
  const provider = providerType === 'pi' ? piAuthProvider : undefined;
  return useAnswerFor(provider, (id) => desktopApi().getPiProviderBaseUrl(id));
}

/**
 * Some entries depend on the connection: the default one cannot be made default again, the
 * 'cursor' type has no edit entry, and OAuth connections get the sign-in wording on that entry.
 * Deleting is disabled for the last connection, and validating while a check runs.
 */
function RowMenu({
  connection,
  validation,
  validate,
  ...props
}: ConnectionRowProps & ReturnType<typeof useValidation>) {
  const { t } = useTranslation();
  const { name, isDefault, authType, providerType } = connection;
  return (
    <PopupMenu
      modal={false}
      trigger={<IconButton icon={<Ellipsis />} label={`${t('common.more')}: ${name}`} tooltip={false} />}
      align="end"
    >
      <Item onClick={props.onRenameClick}>{t('common.rename')}</Item>
      {!isDefault && <Item onClick={props.onSetDefault}>{t('settings.ai.setAsDefault')}</Item>}
      {providerType !== 'cursor' && (
        <Item onClick={props.onEdit}>{t(authType === 'oauth' ? 'onboarding.reauth.title' : 'common.edit')}</Item>
      )}
      <Item disabled={validation?.state === 'validating'} onClick={validate}>
        {t('settings.ai.validateConnection')}
      </Item>
      <PopupSubmenu label={t('settings.ai.midStream.title')}>
        <MenuChoices
          value={resolveMidStreamBehavior(connection)}
          choices={(['steer', 'queue'] as const).map((value) => ({
            value,
            label: t(`settings.ai.midStream.${value}`),
          }))}
          onChange={props.onSetMidStreamBehavior}
        />
      </PopupSubmenu>
      <StyledDropdownMenuSeparator />
      <Item variant="destructive" disabled={props.isLastConnection} onClick={props.onDelete}>
        {t('common.delete')}
      </Item>
    </PopupMenu>
  );
}

/**
 * Needs an entry for each validation state, as the row looks its colour up by state.
 */
const TONES = {
  validating: 'text-muted',
  untried: 'text-muted',
  success: 'text-success-ink',
  error: 'text-destructive-ink',
};

/**
 * The status line prefers the validation text and falls back to the connection's description once
 * that text is cleared. The account line needs both OAuth and a known email address.
 */
export function ConnectionRow(props: ConnectionRowProps) {
  const { connection, isDuplicateAccount } = props;
  const { name, isDefault, authType, oauthAccountEmail, oauthOrganizationName } = connection;
  const { t } = useTranslation();
  const { validation, validate } = useValidation(connection.slug);
  const providerUrl = useProviderUrl(connection);
  return (
    <div className="flex items-center gap-4 px-4 py-3">
      <div className="min-w-0 flex-1 wrap-anywhere">
        <div className="flex items-center gap-2 font-medium">
          <ConnectionIcon connection={connection} size={14} />
          {name}
          {isDefault && <Badge variant="secondary">{t('common.default')}</Badge>}
          {isDuplicateAccount && (
            <Hint label={t('settings.ai.duplicateAccount')}>
              <TriangleAlert
                aria-label={t('settings.ai.duplicateAccount')}
                className="text-info-ink size-3.5 shrink-0"
              />
            </Hint>
          )}
        </div>
        {authType === 'oauth' && oauthAccountEmail && (
          <p className="text-muted">{joinParts([oauthAccountEmail, oauthOrganizationName])}</p>
        )}
        <p role="status" className={cn(validation ? TONES[validation.state] : 'text-muted')}>
          {validation?.text ?? describeConnection(connection, providerUrl)}
        </p>
      </div>
      <RowMenu {...props} validation={validation} validate={validate} />
    </div>
  );
}
